import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hasGitCommandSucceeded, runGit } from '../../../base/node/git';
import { removeTree } from '../../../base/node/remove-tree';
import { createHostGitEnvironment, getHostGitPath } from '../git-host/host-git';

const TIMEOUT_MS = 10 * 60_000;

/** A repository without files has to be named outright. */
export async function hasCommit(
  repository: string,
  commit: string,
  isBare: boolean,
): Promise<boolean> {
  const place = isBare ? [`--git-dir=${repository}`] : [];
  const args = [...place, 'cat-file', '-e', `${commit}^{commit}`];
  return hasGitCommandSucceeded(runGit(args, repository, { gitPath: getHostGitPath() }));
}

/** Puts the files of one commit into a new folder. Nobody's hooks, filters or settings take part. */
export async function checkOutCommit(
  repository: string,
  commit: string,
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  await removeTree(folder);
  await mkdir(folder, { recursive: true });
  const options = {
    gitPath: getHostGitPath(),
    env: createHostGitEnvironment(join(folder, '.git', 'no-hooks')),
    timeoutMs: TIMEOUT_MS,
    signal,
  };
  const git = (...args: string[]) => runGit(args, folder, options);
  await git('init', '--quiet', '--template=');
  await git('fetch', '--quiet', '--no-tags', '--depth=1', repository, commit);
  await git('checkout', '--quiet', '--detach', commit);
}
