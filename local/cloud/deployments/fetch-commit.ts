import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { runGit } from '../../../base/node/git';
import { hostGitEnvironment, hostGitPath } from '../git-host/host-git';

const TIMEOUT_MS = 10 * 60_000;

/** Puts the files of one commit into a new folder. Nobody's hooks, filters or settings take part. */
export async function fetchCommit(
  repository: string,
  commit: string,
  folder: string,
  signal: AbortSignal,
): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const options = {
    gitPath: hostGitPath(),
    env: hostGitEnvironment(join(folder, '.git', 'no-hooks')),
    timeoutMs: TIMEOUT_MS,
    signal,
  };
  const git = (...args: string[]) => runGit(args, folder, options);
  await git('init', '--quiet', '--template=');
  await git('fetch', '--quiet', '--no-tags', '--depth=1', repository, commit);
  await git('checkout', '--quiet', '--detach', commit);
}
