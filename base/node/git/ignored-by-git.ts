import { basename, dirname, join } from 'node:path';
import { resolvedGitPath } from './git-environment';
import { runGitCommand } from './run-command';

/** Returns whether git ignores a file of a checkout. Also returns true if git fails. */
export async function isIgnoredByGit(
  folder: string,
  path: string,
  gitPath = resolvedGitPath,
): Promise<boolean> {
  const args = ['check-ignore', '--quiet', '--', `./${path}`];
  const { code, stderr, spawnError } = await runGitCommand(args, folder, { gitPath });
  if (stderr.includes('not a git repo')) return false;
  const parent = dirname(path);
  if (stderr.includes('is in submodule') && parent !== '.') {
    // If the file is in a submodule, runs git again in the file's folder, so that the submodule's rules apply.
    return isIgnoredByGit(join(folder, parent), basename(path), gitPath);
  }
  // Git exits with code 1 if no rule matches the path.
  const isNotIgnored = code === 1 && spawnError === undefined;
  return !isNotIgnored;
}
