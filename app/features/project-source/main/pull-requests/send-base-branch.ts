import { succeeds } from '../../../../../base/common/succeeds';
import { GIT_HOOK_TIMEOUT_MS, runGit, withoutGitHooks } from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import { managedGit } from '../custody/pinned-remote';
import { isReadAddressKept } from '../publishing/push';
import { readRemoteHead } from '../publishing/remote-head';
import type { ManagedCheckout } from './managed-checkout';

/** Lets the user's own `git pull` bring in what is merged, unless he has set the branch up himself. */
async function followHost(root: string, remote: string, base: string): Promise<void> {
  const config = (...args: string[]) => managedGit(root, ['config', ...args]);
  if (await config('--get', `branch.${base}.remote`).catch(() => '')) return;
  await config(`branch.${base}.merge`, `refs/heads/${base}`);
  await config(`branch.${base}.remote`, remote);
}

/**
 * Sends the commits that the user has made on the branch into which others are merged. Else they
 * would seem to be the pull request's, and the project's folder could not follow the merge. It never
 * overwrites anything there; false when both sides have commits that the other lacks.
 */
export async function sendBaseBranch(
  { root, remote }: Pick<ManagedCheckout, 'root' | 'remote'>,
  base: string,
): Promise<boolean> {
  const ref = `refs/heads/${base}`;
  const local = await managedGit(root, ['rev-parse', '--verify', '--quiet', ref]).catch(() => '');
  if (!local) return true;
  await followHost(root, remote.name, base);
  const there = await readRemoteHead((args) => managedGit(root, args), remote.url, base);
  if (there === local) return true;
  if (there) {
    const known = await fetchPinnedGitBranch(root, remote, base, { returnCommit: true });
    const contains = (whole: string, part: string) =>
      succeeds(managedGit(root, ['merge-base', '--is-ancestor', part, whole]));
    if (await contains(known, local)) return true;
    if (!(await contains(local, known))) return false;
  }
  const git = (args: readonly string[]) =>
    runGit(args, root, { env: process.env, timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if (!(await isReadAddressKept(git, process.env, remote.url))) {
    throw new Error('The managed Git destination is redirected by local configuration.');
  }
  const flags = ['--quiet', '--no-follow-tags', '--recurse-submodules=no'];
  await withoutGitHooks(() => git(['push', ...flags, '--', remote.url, `${local}:${ref}`]));
  return true;
}
