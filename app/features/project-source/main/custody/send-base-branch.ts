import { messageOf } from '../../../../../base/common/message-of';
import {
  GIT_HOOK_TIMEOUT_MS,
  hasGitCommandSucceeded,
  returnOnGitError,
  runGit,
  withoutGitHooks,
} from '../../../../../base/node/git';
import { followRemote } from '../publishing/managed-remote';
import { isReadAddressKept } from '../publishing/push';
import { HAS_NEWER_COMMITS } from '../publishing/push-failure';
import { readRemoteHead } from '../publishing/remote-head';
import type { ManagedCheckout } from './managed-checkout';
import { fetchPinnedGitBranch } from './pinned-fetch';
import { managedGit } from './pinned-remote';

/**
 * Pushes the user's own commits on the base branch of a pull request. Otherwise, they would seem to belong to the pull
 * request, and the project folder couldn't be updated after the merge. Never overwrites commits on the host. Returns
 * false if both sides have commits that the other one lacks.
 */
export async function sendBaseBranch(
  { root, remote }: Pick<ManagedCheckout, 'root' | 'remote'>,
  baseBranch: string,
  isSecondTry = false,
): Promise<boolean> {
  const ref = `refs/heads/${baseBranch}`;
  const local = await managedGit(root, ['rev-parse', '--verify', '--quiet', ref]).catch(
    returnOnGitError(''),
  );
  if (!local) return true;
  const ask = (args: readonly string[]) => managedGit(root, args);
  await followRemote(ask, remote.name, baseBranch);
  const there = await readRemoteHead(ask, remote.url, baseBranch);
  if (there === local) return true;
  if (there) {
    const known = await fetchPinnedGitBranch(root, remote, baseBranch, { returnCommit: true });
    const contains = (whole: string, part: string) =>
      hasGitCommandSucceeded(managedGit(root, ['merge-base', '--is-ancestor', part, whole]));
    if (await contains(known, local)) return true;
    if (!(await contains(local, known))) return false;
  }
  const git = (args: readonly string[]) =>
    runGit(args, root, { env: process.env, timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if (!(await isReadAddressKept(git, process.env, remote.url))) {
    throw new Error('The managed Git destination is redirected by local configuration.');
  }
  const flags = ['--quiet', '--no-follow-tags', '--recurse-submodules=no'];
  const push = ['push', ...flags, '--', remote.url, `${local}:${ref}`];
  try {
    await withoutGitHooks(() => git(push));
    return true;
  } catch (error) {
    // Tries again if another push, such as one for a deployment, has changed the branch in the meantime.
    if (isSecondTry || !HAS_NEWER_COMMITS.test(messageOf(error))) throw error;
    return sendBaseBranch({ root, remote }, baseBranch, true);
  }
}
