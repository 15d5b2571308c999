import { existsSync } from 'node:fs';
import { devNull } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { commonGitFolderOf, gitFolderOf, parseGitSettings } from '../../../../../../base/node/git';
import { run } from '../run';
import { copyOpenFiles, listOf } from './carry-changes';

/** By these, hooks may come from elsewhere than git's own folder, or from there for some worktrees alone. */
const LEADS_TO_HOOKS = /^(?:core\.hookspath|extensions\.worktreeconfig|hook\..*|includeif\..*)$/;

export interface ProjectHooks {
  /** The folder inside the project in which git looks for them, if it is one. */
  folder: string | null;
  /** False only where certainly none runs after a checkout. */
  mayFollowCheckout: boolean;
}

export async function findHooks(project: string): Promise<ProjectHooks> {
  const settings = parseGitSettings(await run('git', ['config', '--list', '--null'], project));
  // While the application itself runs no hooks, that stands there last.
  const named = settings.findLast(
    ({ key, value }) => key === 'core.hookspath' && value !== devNull,
  );
  const folder = normalize(named?.value || '.');
  // One with a whole path serves all worktrees.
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
 * Some tools keep a project's hooks in a folder that git ignores, and that no new worktree would have: a
 * commit that they refuse in the project would pass there.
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
