import { existsSync } from 'node:fs';
import { devNull } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { commonGitFolderOf, gitFolderOf, parseGitSettings } from '../../../../../../base/node/git';
import { run } from '../run';
import { copyOpenFiles, listOf } from './carry-changes';

/** Matches settings by which git may find hooks outside its own folder, or use them only in certain worktrees. */
const LEADS_TO_HOOKS = /^(?:core\.hookspath|extensions\.worktreeconfig|hook\..*|includeif\..*)$/;

export interface ProjectHooks {
  /** The folder inside the project in which git looks for hooks, or null if it looks elsewhere. */
  folder: string | null;
  /** False only if certainly no hook runs after a checkout. */
  mayFollowCheckout: boolean;
}

export async function findHooks(project: string): Promise<ProjectHooks> {
  const settings = parseGitSettings(await run('git', ['config', '--list', '--null'], project));
  // If the application itself has disabled hooks, its own setting comes last, and is skipped here.
  const named = settings.findLast(
    ({ key, value }) => key === 'core.hookspath' && value !== devNull,
  );
  const folder = normalize(named?.value || '.');
  // A folder with an absolute path serves all worktrees.
  const isInside = !isAbsolute(folder) && folder !== '.' && !folder.startsWith('..');
  const common = await commonGitFolderOf(gitFolderOf(project) ?? project);
  return {
    folder: isInside ? folder : null,
    mayFollowCheckout:
      settings.some(({ key }) => LEADS_TO_HOOKS.test(key)) ||
      existsSync(join(common, 'hooks/post-checkout')),
  };
}

/**
 * Copies the project's hooks to a new worktree if they are in a folder that git ignores, where some tools keep them.
 * Otherwise, the worktree would accept commits that the project refuses.
 */
export async function bringHooks(
  project: string,
  worktree: string,
  { folder }: ProjectHooks,
): Promise<void> {
  if (!folder) return;
  const ignored = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', folder];
  const toCopy = await listOf(project, '--literal-pathspecs', ...ignored);
  await copyOpenFiles(project, worktree, { gone: [], toCopy, submodules: [] });
}
