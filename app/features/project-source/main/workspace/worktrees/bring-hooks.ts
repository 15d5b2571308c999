import { existsSync } from 'node:fs';
import { devNull } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import {
  findGitFolder,
  parseGitSettings,
  resolveCommonGitFolder,
} from '../../../../../../base/node/git';
import { run } from '../run';
import { copyOpenFiles, listOf } from './carry-changes';

/** Matches git settings that can change where git looks for hooks. */
const LEADS_TO_HOOKS = /^(?:core\.hookspath|extensions\.worktreeconfig|hook\..*|includeif\..*)$/;

export interface ProjectHooks {
  /** The folder with the hooks if it is inside the project, otherwise null. */
  folder: string | null;
  /** Whether a hook may run after a checkout. False only if there certainly is none. */
  mayFollowCheckout: boolean;
}

export async function findHooks(project: string): Promise<ProjectHooks> {
  const settings = parseGitSettings(await run('git', ['config', '--list', '--null'], project));
  // Skips the application's own setting, which disables hooks.
  const named = settings.findLast(
    ({ key, value }) => key === 'core.hookspath' && value !== devNull,
  );
  const folder = normalize(named?.value || '.');
  // Worktrees also use hooks in a folder with an absolute path, so those needn't be copied.
  const isInside = !isAbsolute(folder) && folder !== '.' && !folder.startsWith('..');
  const common = await resolveCommonGitFolder(findGitFolder(project) ?? project);
  return {
    folder: isInside ? folder : null,
    mayFollowCheckout:
      settings.some(({ key }) => LEADS_TO_HOOKS.test(key)) ||
      existsSync(join(common, 'hooks/post-checkout')),
  };
}

/**
 * Copies the project's hooks to a new worktree if git ignores their folder. Without them, the worktree would accept
 * commits that the project refuses.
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
