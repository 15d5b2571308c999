import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  GIT_HOOK_TIMEOUT_MS,
  hasGitCommandSucceeded,
  returnOnGitError,
  runGit,
  runWithoutGitHooks,
} from '../../../../../base/node/git';
import { setUpstreamIfMissing } from '../publishing/managed-remote';
import { isFetchUrlUnchangedByGitSettings } from '../publishing/push';
import { HAS_NEWER_COMMITS } from '../publishing/push-failure';
import { readRemoteHead } from '../publishing/remote-head';
import type { ManagedCheckout } from './managed-checkout';
import { fetchPinnedGitBranch } from './pinned-fetch';
import { managedGit } from './pinned-remote';

/**
 * Pushes the base branch of a pull request, including the user's own commits on it. Otherwise, these commits would seem
 * to belong to the pull request, and the project folder couldn't be updated after the merge. Never overwrites commits
 * on the host. Returns false if the branch has diverged from the host's.
 */
export async function pushBaseBranch(
  { root, remote }: Pick<ManagedCheckout, 'root' | 'remote'>,
  baseBranch: string,
  isRetry = false,
): Promise<boolean> {
  const ref = `refs/heads/${baseBranch}`;
  const runManagedGit = (args: readonly string[]) => managedGit(root, args);
  const readLocalCommit = runManagedGit(['rev-parse', '--verify', '--quiet', ref]);
  const localCommit = await readLocalCommit.catch(returnOnGitError(''));
  if (!localCommit) return true;
  await setUpstreamIfMissing(runManagedGit, remote.name, baseBranch);
  const remoteCommit = await readRemoteHead(runManagedGit, remote.url, baseBranch);
  if (remoteCommit === localCommit) return true;
  if (remoteCommit) {
    const fetchedCommit = await fetchPinnedGitBranch(root, remote, baseBranch, {
      returnCommit: true,
    });
    const contains = (commit: string, ancestor: string) =>
      hasGitCommandSucceeded(runManagedGit(['merge-base', '--is-ancestor', ancestor, commit]));
    if (await contains(fetchedCommit, localCommit)) return true;
    if (!(await contains(localCommit, fetchedCommit))) return false;
  }
  const git = (args: readonly string[]) =>
    runGit(args, root, { env: process.env, timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if (!(await isFetchUrlUnchangedByGitSettings(git, process.env, remote.url))) {
    throw new Error('The managed Git destination is redirected by local configuration.');
  }
  const flags = ['--quiet', '--no-follow-tags', '--recurse-submodules=no'];
  const push = ['push', ...flags, '--', remote.url, `${localCommit}:${ref}`];
  try {
    await runWithoutGitHooks(() => git(push));
    return true;
  } catch (error) {
    if (isRetry || !HAS_NEWER_COMMITS.test(getErrorMessage(error))) throw error;
    return pushBaseBranch({ root, remote }, baseBranch, true);
  }
}
