import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hasGitCommandSucceeded, runGit } from '../../../base/node/git';
import { deleteFileOrFolder } from '../../../base/node/remove-tree';
import { createGitServerEnvironment, getGitExecutablePath } from '../git-host/host-git';

const TIMEOUT_MS = 10 * 60_000;

export async function hasCommit(
  repository: string,
  commit: string,
  isBare: boolean,
): Promise<boolean> {
  // Names the repository explicitly if it is bare, because git's setting `safe.bareRepository` can prevent git from
  // detecting it.
  const repositoryArguments = isBare ? [`--git-dir=${repository}`] : [];
  const args = [...repositoryArguments, 'cat-file', '-e', `${commit}^{commit}`];
  return hasGitCommandSucceeded(runGit(args, repository, { gitPath: getGitExecutablePath() }));
}

/** Checks out a commit in a new folder, without any user's git hooks, filters and settings. */
export async function checkOutCommit(
  repository: string,
  commit: string,
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  await deleteFileOrFolder(folder);
  await mkdir(folder, { recursive: true });
  const options = {
    gitPath: getGitExecutablePath(),
    env: createGitServerEnvironment(join(folder, '.git', 'no-hooks')),
    timeoutMs: TIMEOUT_MS,
    signal,
  };
  const git = (...args: string[]) => runGit(args, folder, options);
  await git('init', '--quiet', '--template=');
  await git('fetch', '--quiet', '--no-tags', '--depth=1', repository, commit);
  await git('checkout', '--quiet', '--detach', commit);
}
