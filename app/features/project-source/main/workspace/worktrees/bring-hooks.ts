import { devNull } from 'node:os';
import { isAbsolute, normalize } from 'node:path';
import { parseGitSettings } from '../../../../../../base/node/git';
import { run } from '../run';
import { copyOpenFiles, listOf } from './carry-changes';

/** The folder inside a project in which git's settings look for hooks; null for none. */
async function findHooksFolder(project: string): Promise<string | null> {
  const settings = parseGitSettings(await run('git', ['config', '--list', '--null'], project));
  // While the application itself runs no hooks, that stands there last.
  const named = settings.findLast(
    ({ key, value }) => key === 'core.hookspath' && value !== devNull,
  );
  const folder = normalize(named?.value || '.');
  // One with a whole path serves all worktrees.
  return isAbsolute(folder) || folder === '.' || folder.startsWith('..') ? null : folder;
}

/**
 * Some tools keep a project's hooks in a folder that git ignores, and that no new worktree would have: a
 * commit that they refuse in the project would pass there.
 */
export async function bringHooks(project: string, worktree: string): Promise<void> {
  const folder = await findHooksFolder(project);
  if (!folder) return;
  const ignored = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', folder];
  const toCopy = await listOf(project, '--literal-pathspecs', ...ignored);
  await copyOpenFiles(project, worktree, { gone: [], toCopy, submodules: [] });
}
