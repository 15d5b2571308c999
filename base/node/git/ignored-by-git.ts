import { basename, dirname, join } from 'node:path';
import { resolvedGitPath } from './git-environment';
import { runGitCommand } from './run-command';

/** Whether git ignores a file of a checkout; true as well where git can't say so. */
export async function isIgnoredByGit(
  folder: string,
  path: string,
  gitPath = resolvedGitPath,
): Promise<boolean> {
  const ask = ['check-ignore', '--quiet', '--', `./${path}`];
  const { code, stderr, spawnError } = await runGitCommand(ask, folder, { gitPath });
  if (stderr.includes('not a git repo')) return false;
  const parent = dirname(path);
  if (stderr.includes('is in submodule') && parent !== '.') {
    return isIgnoredByGit(join(folder, parent), basename(path), gitPath);
  }
  return code !== 1 || spawnError !== undefined;
}
