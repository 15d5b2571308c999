import type { GitUrlAndEnvironment } from 'vostrel-sidecar-runtime/repository/repository-client';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { succeeds } from '../../../../../base/common/succeeds';
import {
  findGitFolder,
  getBranchName,
  readCurrentBranch,
  readRefFile,
  resolveCommonGitFolder,
  resolvedGitPath,
  runGit,
  runGitCommand,
  runWithoutGitHooks,
} from '../../../../../base/node/git';
import { getEnvironmentForGitCommand } from '../../../../../base/node/git/network-environment';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { createTemporaryCopyOfGitSettingsAndRefs, type Git } from '../publishing/push';
import { managedGit, type PinnedRemote } from './pinned-remote';
import { repositoryApplication } from './repository-application';

interface PinnedFetchOptions {
  /** The place of the branch on the remote: under `refs/heads` or `refs/pull`. */
  place?: 'heads' | 'pull';
  /** Whether to return the commit instead of updating the checkout's remote-tracking branch. */
  returnCommit?: boolean;
}

/**
 * The maximum time for a fetch while data arrives. It is long, because a new attempt would start from the beginning.
 */
const FETCH_TIMEOUT_MS = 10 * 60_000;
const FETCH_QUIET_MS = 20_000;
const HEAD_UNREADABLE = 'Could not inspect the Git HEAD.';

/**
 * Returns the URL and environment for a git command. Uses the credentials of the checkout's session. If there is no
 * session, gets credentials for the URL.
 */
export async function getGitUrlAndEnvironment(
  command: 'fetch' | 'push',
  url: string,
  checkout: string,
): Promise<GitUrlAndEnvironment> {
  const getSessionTransport = async () => {
    const session = await repositoryApplication(checkout);
    return session?.managedTransport(url, process.env);
  };
  const sessionTransport = await getSessionTransport().catch(() => null);
  if (sessionTransport) return sessionTransport;
  const env = await getEnvironmentForGitCommand([command, url], checkout, resolvedGitPath);
  return { url, env };
}

/**
 * Checks that git's settings don't redirect an address to another repository. They may select another protocol for the
 * same repository on GitHub, such as SSH.
 */
async function leadsToSameRepository(git: Git, url: string): Promise<boolean> {
  const actualUrl = await git(['ls-remote', '--get-url', url]);
  if (actualUrl === url) return true;
  const repository = parseGitHubRepositoryFullName(url);
  const actualRepository = parseGitHubRepositoryFullName(actualUrl);
  if (!repository || !actualRepository) return false;
  return isSameRepositoryName(repository, actualRepository);
}

/** Returns the checked-out branch, or null for a detached HEAD. */
async function readBranch(root: string, env: NodeJS.ProcessEnv): Promise<string | null> {
  const read = await runGitCommand(['symbolic-ref', '--quiet', 'HEAD'], root, { env });
  const { code, spawnError, stdout, stderr } = read;
  const branch = getBranchName(stdout.trim());
  if (code === 0 && branch) return branch;
  if (code === 1 && !spawnError && !stdout && !stderr) return null;
  throw new Error(stderr.trim() || HEAD_UNREADABLE);
}

/**
 * Sets a remote-tracking branch to the fetched commit. Keeps a newer commit that another process has set in the
 * meantime.
 */
async function updateTrackingBranch(
  root: string,
  ref: string,
  fetchedCommit: string,
  previousCommit: string,
): Promise<void> {
  const git = (...args: string[]) => managedGit(root, args);
  const gitFolder = findGitFolder(root);
  // Read the ref directly from its file, which avoids starting git if the branch is up to date.
  if (gitFolder) {
    const currentCommit = await readRefFile(await resolveCommonGitFolder(gitFolder), ref);
    if (currentCommit === fetchedCommit) return;
  }
  try {
    await git('update-ref', ref, fetchedCommit, previousCommit);
  } catch (error) {
    const currentCommit = await git('rev-parse', '--verify', ref).catch(() => '');
    if (!currentCommit) throw error;
    if (currentCommit === fetchedCommit) return;
    const isNewer = await succeeds(
      git('merge-base', '--is-ancestor', fetchedCommit, currentCommit),
    );
    if (!isNewer) throw error;
  }
}

/**
 * Fetches a branch from exactly this address, even if the checkout's settings change meanwhile, and without running
 * hooks. Returns the name of the updated remote-tracking branch, or the commit if `returnCommit` is set.
 */
export const fetchPinnedGitBranch = (
  root: string,
  remote: PinnedRemote,
  branch: string,
  options: PinnedFetchOptions = {},
): Promise<string> => runWithoutGitHooks(() => fetchBranch(root, remote, branch, options));

async function fetchBranch(
  root: string,
  remote: PinnedRemote,
  branch: string,
  { place = 'heads', returnCommit = false }: PinnedFetchOptions,
): Promise<string> {
  const ref = `refs/remotes/${remote.name}/${branch}`;
  await managedGit(root, ['check-ref-format', ref]);
  const transport = await getGitUrlAndEnvironment('fetch', remote.url, root);
  const git: Git = (args, options) => runGit(args, root, options);
  const currentBranch = await readCurrentBranch(root);
  const [previousCommit, localBranch, sha] = await Promise.all([
    returnCommit ? '' : managedGit(root, ['rev-parse', '--verify', ref]).catch(() => ''),
    currentBranch ? getBranchName(currentBranch.ref) : readBranch(root, transport.env),
    currentBranch?.commit ??
      git(['rev-parse', '--verify', 'HEAD^{commit}'], { env: transport.env }),
  ]);
  const { frozenCopy: frozen } = await createTemporaryCopyOfGitSettingsAndRefs(git, transport.env, {
    localBranch,
    sha,
  });
  try {
    const { env } = frozen;
    const ask: Git = (args) =>
      runGit(args, root, { env, quietMs: FETCH_QUIET_MS, timeoutMs: FETCH_TIMEOUT_MS }).catch(
        (error) => {
          throw new Error(`Could not fetch the selected Git branch. ${getErrorMessage(error)}`);
        },
      );
    const addresses = [...new Set([remote.url, transport.url])];
    const areKept = await Promise.all(addresses.map((url) => leadsToSameRepository(ask, url)));
    if (areKept.includes(false)) {
      throw new Error('The managed Git destination is redirected by local configuration.');
    }
    const flags = ['--progress', '--no-tags', '--no-recurse-submodules', '--refmap='];
    const refspec = `+refs/${place}/${branch}:${ref}`;
    // Follows a redirect only for GitHub, which redirects requests for a renamed repository.
    const redirects = parseGitHubRepositoryFullName(transport.url) ? 'initial' : 'false';
    // `fetch.unpackLimit=1` makes git report its progress. Without it, git could unpack the objects while they arrive,
    // and would report nothing.
    const settings = ['-c', `http.followRedirects=${redirects}`, '-c', 'fetch.unpackLimit=1'];
    await ask([...settings, 'fetch', ...flags, transport.url, refspec]);
    const commit = await ask(['rev-parse', '--verify', ref]);
    if (returnCommit) return commit;
    // With zeros as the expected commit, git only creates the branch if it still doesn't exist.
    const expectedCommit = previousCommit || '0'.repeat(sha.length);
    await updateTrackingBranch(root, ref, commit, expectedCommit);
    return ref;
  } finally {
    await frozen.cleanup();
  }
}
