import type { RepositoryTransport } from 'vostrel-sidecar-runtime/repository/repository-client';
import { messageOf } from '../../../../../base/common/message-of';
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
  withoutGitHooks,
} from '../../../../../base/node/git';
import { getEnvironmentForGitCommand } from '../../../../../base/node/git/network-environment';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { freezeCheckout, type Git } from '../publishing/push';
import { managedGit, type PinnedRemote } from './pinned-remote';
import { repositoryApplication } from './repository-application';

interface PinnedFetchOptions {
  /** Where the remote has the branch: under `refs/heads` or `refs/pull`. */
  place?: 'heads' | 'pull';
  /** Whether to return the commit, and leave the checkout's remote-tracking branch unchanged. */
  returnCommit?: boolean;
}

/** A fetch may take this long while data arrives, because a new attempt would start from the beginning. */
const FETCH_TIMEOUT_MS = 10 * 60_000;
const FETCH_QUIET_MS = 20_000;
const HEAD_UNREADABLE = 'Could not inspect the Git HEAD.';

/**
 * Returns the address and environment for a git command. The credentials come from the checkout's repository session,
 * or else from the sign-in for the address.
 */
export async function transportFor(
  command: 'fetch' | 'push',
  url: string,
  root: string,
): Promise<RepositoryTransport> {
  const ofSession = async () =>
    (await repositoryApplication(root))?.managedTransport(url, process.env);
  const transport = await ofSession().catch(() => null);
  if (transport) return transport;
  return { url, env: await getEnvironmentForGitCommand([command, url], root, resolvedGitPath) };
}

/**
 * Checks that git's settings don't redirect an address to another repository. They may select another protocol for the
 * same repository on GitHub, such as SSH.
 */
async function leadsToSame(git: Git, url: string): Promise<boolean> {
  const found = await git(['ls-remote', '--get-url', url]);
  const [one, other] = [url, found].map((address) => parseGitHubRepositoryFullName(address));
  return found === url || Boolean(one && other && isSameRepositoryName(one, other));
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
 * Sets a remote-tracking branch to the fetched commit. If another process has set it to a newer one meanwhile, that
 * stays.
 */
async function updateTrackingBranch(root: string, ref: string, fetched: string, before: string) {
  const git = (...args: string[]) => managedGit(root, args);
  const gitFolder = findGitFolder(root);
  const known = gitFolder && (await readRefFile(await resolveCommonGitFolder(gitFolder), ref));
  if (known === fetched) return;
  try {
    await git('update-ref', ref, fetched, before);
  } catch (error) {
    const now = await git('rev-parse', '--verify', ref).catch(() => '');
    const isAhead = () => succeeds(git('merge-base', '--is-ancestor', fetched, now));
    if (now !== fetched && !(now && (await isAhead()))) throw error;
  }
}

/**
 * Fetches a branch from exactly this address, even if the checkout's settings change meanwhile, and without running
 * hooks. Returns the name of the updated remote-tracking branch, or the commit if `returnCommit` is set.
 */
export const fetchPinnedGitBranch = (
  root: string,
  remote: PinnedRemote,
  trunk: string,
  options: PinnedFetchOptions = {},
): Promise<string> => withoutGitHooks(() => fetchBranch(root, remote, trunk, options));

async function fetchBranch(
  root: string,
  remote: PinnedRemote,
  trunk: string,
  { place = 'heads', returnCommit = false }: PinnedFetchOptions,
): Promise<string> {
  const ref = `refs/remotes/${remote.name}/${trunk}`;
  await managedGit(root, ['check-ref-format', ref]);
  const transport = await transportFor('fetch', remote.url, root);
  const git: Git = (args, options) => runGit(args, root, options);
  const written = await readCurrentBranch(root);
  const [before, localBranch, sha] = await Promise.all([
    returnCommit ? '' : managedGit(root, ['rev-parse', '--verify', ref]).catch(() => ''),
    written ? getBranchName(written.ref) : readBranch(root, transport.env),
    written?.commit ?? git(['rev-parse', '--verify', 'HEAD^{commit}'], { env: transport.env }),
  ]);
  const { frozen } = await freezeCheckout(git, transport.env, { localBranch, sha });
  try {
    const { env } = frozen;
    const ask: Git = (args) =>
      runGit(args, root, { env, quietMs: FETCH_QUIET_MS, timeoutMs: FETCH_TIMEOUT_MS }).catch(
        (error) => {
          throw new Error(`Could not fetch the selected Git branch. ${messageOf(error)}`);
        },
      );
    const addresses = [...new Set([remote.url, transport.url])];
    const kept = await Promise.all(addresses.map((url) => leadsToSame(ask, url)));
    if (kept.includes(false)) {
      throw new Error('The managed Git destination is redirected by local configuration.');
    }
    const flags = ['--progress', '--no-tags', '--no-recurse-submodules', '--refmap='];
    const fetched = [...flags, transport.url, `+refs/${place}/${trunk}:${ref}`];
    // GitHub redirects requests for a repository that was renamed.
    const redirects = parseGitHubRepositoryFullName(transport.url) ? 'initial' : 'false';
    // Git doesn't report progress if it unpacks the objects immediately.
    const settings = ['-c', `http.followRedirects=${redirects}`, '-c', 'fetch.unpackLimit=1'];
    await ask([...settings, 'fetch', ...fetched]);
    const commit = await ask(['rev-parse', '--verify', ref]);
    if (returnCommit) return commit;
    await updateTrackingBranch(root, ref, commit, before || '0'.repeat(sha.length));
    return ref;
  } finally {
    await frozen.cleanup();
  }
}
