import { randomUUID } from 'node:crypto';
import {
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  getEnvironmentForGitCommand,
  isChatWorktree,
  parseGitSettings,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  withGitSettings,
} from '../../../../../base/node/git';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { GitPublishState } from '../../contract/publish-state';
import {
  type FrozenGitSource,
  type FrozenGitTransport,
  frozenGitTransport,
} from './frozen-transport';
import { TRUNKS } from './github-publish-state';
import { removeLegacyHooks } from './legacy-hooks';
import { readCheckoutStateForCommit } from './publish-state';

/** A commit to push, with the exact address and branch. The push fails if `localBranch` isn't at this commit. */
export interface GitPushTarget {
  url: string;
  /** The remote to store as the branch's upstream. */
  remote: string;
  branch: string;
  sha: string;
  localBranch: string;
  /** The commit on the remote that this push may replace. The push fails if the branch is at any other commit. */
  replaceableRemoteCommit?: string;
}

interface GitPushOptions extends GitRunOptions {
  target?: GitPushTarget;
  /** Whether to refuse the push if git's settings would replace the target's address with another one. */
  strictRemoteUrl?: boolean;
  setUpstream?: boolean;
  /** Whether to skip the check that the remote has the commit, because the caller does this itself. */
  isRemoteCommitCheckedByCaller?: boolean;
  /**
   * Returns the credentials for the target's address. If this function is missing, git uses the user's own credentials.
   */
  resolveTransport?: (url: string) => Promise<{ url: string; env: NodeJS.ProcessEnv }>;
}

type GitPushResult =
  { success: true; upstreamSet: boolean } | { success: false; error: string; code?: 'UNBORN_HEAD' };

export class GitBranchSyncError extends Error {
  override readonly name = 'GitBranchSyncError';

  constructor(
    /** What failed: the push itself, or the later check that the remote has the commit. */
    readonly phase: 'push' | 'verify',
    cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : 'Git synchronization failed.', { cause });
  }
}

export type Git = (args: readonly string[], options?: GitRunOptions) => Promise<string>;

/** Pushes with a long time limit, because a hook of the project may take minutes. */
const pushWith = (git: Git, args: readonly string[], { env, timeoutMs }: GitPushOptions) =>
  git(['push', ...args], { timeoutMs: timeoutMs ?? GIT_HOOK_TIMEOUT_MS, ...(env && { env }) });

interface RemoteAlias {
  remote: string;
  name: string;
}

/**
 * Copies the remote's refs to the remote's temporary alias. From these refs, Git LFS knows which commits the remote
 * already has. Without them, it would check the whole history before a push.
 */
function copyRemoteRefs(refs: string, { remote, name }: RemoteAlias): string {
  const prefix = `refs/remotes/${remote}/`;
  const copies = refs
    .split('\n')
    .filter((line) => line.startsWith(prefix))
    .map((line) => `refs/remotes/${name}/${line.slice(prefix.length)}`);
  return [refs, ...copies].join('\n');
}

/**
 * Copies the git settings and refs of a checkout, so that later changes to the checkout don't affect commands that use
 * the copy. `remoteAlias` gives a remote a second name: the copy then contains that remote's branches under both names.
 */
export async function createTemporaryCopyOfGitSettingsAndRefs(
  git: Git,
  env: NodeJS.ProcessEnv,
  { localBranch, sha }: Pick<FrozenGitSource, 'localBranch' | 'sha'>,
  remoteAlias?: RemoteAlias,
): Promise<{ configListing: string; frozenCopy: FrozenGitTransport }> {
  const listOptions = { env, preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  // The temporary copy uses some files of the original repository. Asks git for the paths of these files.
  const flags = ['objects', 'hooks', 'index', 'shallow'].flatMap((name) => ['--git-path', name]);
  const [listing, paths, originalRefs] = await Promise.all([
    git(['config', '--list', '--null'], listOptions),
    git(['rev-parse', '--path-format=absolute', ...flags, '--show-toplevel'], { env }),
    git(['for-each-ref', '--format=%(refname) %(objectname)'], listOptions),
  ]);
  const [objects = '', hooks = '', index = '', shallow = '', topLevel = ''] = paths.split('\n');
  const refs = remoteAlias ? copyRemoteRefs(originalRefs, remoteAlias) : originalRefs;
  const source = { objects, hooks, index, shallow, refs, topLevel, localBranch, sha };
  return { configListing: listing, frozenCopy: await frozenGitTransport(listing, env, source) };
}

/** Returns whether git really fetches from this address. Git's settings may replace the address with another one. */
export const isFetchUrlUnchangedByGitSettings = async (
  git: Git,
  env: NodeJS.ProcessEnv,
  url: string,
): Promise<boolean> => (await git(['ls-remote', '--get-url', url], { env })) === url;

/**
 * Returns whether git really fetches from and pushes to this address. Git's settings may replace the address with
 * another one.
 */
async function isUrlUnchangedByGitSettings(
  git: Git,
  env: NodeJS.ProcessEnv,
  listing: string,
  url: string,
) {
  if (!(await isFetchUrlUnchangedByGitSettings(git, env, url))) return false;
  const pushRules = parseGitSettings(listing).filter(({ key }) =>
    /^url\..*\.pushinsteadof$/is.test(key),
  );
  return !pushRules.some(({ value }) => url.startsWith(value));
}

/**
 * Returns the remote's name if the push goes to the remote's address, and null otherwise. Hooks use the name to find
 * out which commits the remote already has.
 */
async function findRemoteName(
  git: Git,
  env: NodeJS.ProcessEnv,
  { remote, url }: GitPushTarget,
): Promise<string | null> {
  const [pushUrl, targetUrl] = await Promise.all([
    git(['remote', 'get-url', '--push', '--all', remote], { env }).catch(returnOnGitError('')),
    git(['ls-remote', '--get-url', url], { env }),
  ]);
  return pushUrl === targetUrl ? remote : null;
}

/** Checks that the remote has the pushed commit, and updates the remote-tracking branch. */
async function verifyArrival(
  git: Git,
  env: NodeJS.ProcessEnv,
  temporaryRemote: string,
  { branch, remote, sha }: GitPushTarget,
  { strictRemoteUrl, isRemoteCommitCheckedByCaller }: GitPushOptions,
): Promise<void> {
  const trackingRef = `refs/remotes/${remote}/${branch}`;
  if (isRemoteCommitCheckedByCaller) {
    await git(['update-ref', trackingRef, sha]);
    return;
  }
  const refspec = `+refs/heads/${branch}:${trackingRef}`;
  await git(['fetch', '--no-tags', '--', temporaryRemote, refspec], { env });
  const fetchedCommit = await git(['rev-parse', trackingRef], { env });
  if (fetchedCommit !== sha) {
    throw new Error('The managed remote did not confirm the pushed commit.');
  }
  // With `strictRemoteUrl`, git has only updated a temporary copy of the refs, so update the ref in the repository as
  // well.
  if (strictRemoteUrl) await git(['update-ref', trackingRef, sha]);
}

/** Pushes exactly the given commit, and waits until the remote has confirmed it. */
async function pushToTarget(
  git: Git,
  state: GitPublishState,
  target: GitPushTarget,
  options: GitPushOptions,
): Promise<GitPushResult> {
  const { env: givenEnv, strictRemoteUrl = false, setUpstream = true, resolveTransport } = options;
  const { url, branch, remote, sha, localBranch, replaceableRemoteCommit } = target;
  if (state.branch !== localBranch || state.localHeadSha !== sha) {
    return createIpcFailure('The workspace branch changed before pushing. Click Publish again.');
  }
  let transport = { url, env: givenEnv ?? process.env };
  if (strictRemoteUrl && !givenEnv && resolveTransport) transport = await resolveTransport(url);
  // Defines a temporary remote in the environment of the following commands, not in the repository's settings.
  const temporaryRemote = `vostrel-publish-${randomUUID()}`;
  const remoteUrl = { key: `remote.${temporaryRemote}.url`, value: transport.url };
  let env = withGitSettings(transport.env, [remoteUrl]);

  let frozen: FrozenGitTransport | undefined;
  try {
    if (strictRemoteUrl) {
      const copy = await createTemporaryCopyOfGitSettingsAndRefs(git, env, target, {
        remote,
        name: temporaryRemote,
      });
      frozen = copy.frozenCopy;
      env = frozen.env;
      for (const address of new Set([url, transport.url])) {
        const isKept = await isUrlUnchangedByGitSettings(git, env, copy.configListing, address);
        if (!isKept) {
          return createIpcFailure('Git URL rules changed the authorized managed destination.');
        }
      }
    }
    const flags = ['--no-follow-tags', '--recurse-submodules=no'];
    if (replaceableRemoteCommit) {
      flags.push(`--force-with-lease=refs/heads/${branch}:${replaceableRemoteCommit}`);
    }
    const namedRemote = strictRemoteUrl ? null : await findRemoteName(git, env, target);
    const refspec = `${sha}:refs/heads/${branch}`;
    const pushArguments = [...flags, '--', namedRemote ?? temporaryRemote, refspec];
    await pushWith(git, pushArguments, { ...options, env }).catch((error) => {
      throw new GitBranchSyncError('push', error);
    });
    const upstreamSet = !state.hasUpstream && setUpstream;
    try {
      await verifyArrival(git, env, temporaryRemote, target, options);
      if (upstreamSet) {
        await git(['config', `branch.${localBranch}.remote`, remote]);
        await git(['config', `branch.${localBranch}.merge`, `refs/heads/${branch}`]);
      }
    } catch (error) {
      throw new GitBranchSyncError('verify', error);
    }
    return { success: true, upstreamSet };
  } finally {
    await frozen?.cleanup();
  }
}

/** Returns an environment in which `git push` pushes only the current branch, whatever `push.default` says. */
async function pushOnlyThisBranch(
  rule: string,
  checkout: string,
  { env, gitPath = resolvedGitPath }: GitPushOptions,
): Promise<NodeJS.ProcessEnv | undefined> {
  if (rule !== 'matching' && rule !== 'nothing') return env;
  const signedIn = env ?? (await getEnvironmentForGitCommand(['push'], checkout, gitPath));
  return withGitSettings(signedIn, [{ key: 'push.default', value: 'simple' }]);
}

/**
 * Returns the arguments that make `git push` push only this branch. If the remote has push refspecs, git would
 * otherwise push all branches that match them. Without push refspecs, returns no arguments.
 */
async function getPushArguments(git: Git, branch: string): Promise<string[]> {
  const ref = `refs/heads/${branch}`;
  const format = '--format=%(push:remotename) %(push:remoteref)';
  const output = await git(['for-each-ref', format, ref]);
  const [remote = '', destination] = output.split(' ');
  return destination ? [remote, `${ref}:${destination}`] : [];
}

/**
 * Returns whether the branch tracks the main branch only because it started there, which is git's default. Such a
 * branch must not be pushed to the main branch.
 */
async function tracksMainBranch(git: Git, branch: string): Promise<boolean> {
  if (TRUNKS.includes(branch)) return false;
  const format = '--format=%(push:remotename) %(upstream:remotename) %(upstream:remoteref)';
  const upstream = await git(['for-each-ref', format, `refs/heads/${branch}`]);
  return TRUNKS.some((name) => upstream === `origin origin refs/heads/${name}`);
}

/**
 * Adds a fetch refspec for a pushed branch if a single-branch clone lacks it. The refspec has a wildcard, because
 * fetches would otherwise fail after the branch is deleted on the remote.
 */
async function trackPushedBranch(git: Git, { branch, localHeadSha }: GitPublishState) {
  const upstreamRef = await git(['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`]);
  if (upstreamRef) return;
  const trackingRef = `refs/remotes/origin/${branch}`;
  const refspec = `+refs/heads/${branch}*:${trackingRef}*`;
  await git(['config', '--add', 'remote.origin.fetch', refspec]);
  await git(['update-ref', trackingRef, localHeadSha ?? '']);
}

/** Pushes the branch that is checked out. The caller must hold the checkout's lock. */
export async function pushGitBranch(
  checkout: string,
  options: GitPushOptions = {},
): Promise<GitPushResult> {
  const { env, gitPath, signal, target, timeoutMs } = options;
  const git: Git = (args, more) =>
    runGit(args, checkout, { env, gitPath, signal, timeoutMs, ...more });

  await removeLegacyHooks(checkout, git);
  const state = await readCheckoutStateForCommit(checkout, { gitPath, signal, timeoutMs });
  if (state.branch === 'HEAD') return createIpcFailure('Check out a local branch before pushing.');
  if (!state.hasHead) {
    return {
      ...createIpcFailure('Create an initial commit before pushing this branch.'),
      code: 'UNBORN_HEAD',
    };
  }
  if (target) return pushToTarget(git, state, target, options);

  // Doesn't push the user's own tags together with a chat's branch, even if `push.followTags` is set.
  const flags = isChatWorktree(checkout) ? ['--no-follow-tags'] : [];
  const rule = await git(['config', 'push.default']).catch(returnOnGitError('simple'));
  const isUsersRule = ['upstream', 'tracking', 'current'].includes(rule);
  const usesUpstream =
    state.hasUpstream && (isUsersRule || !(await tracksMainBranch(git, state.branch)));
  if (usesUpstream) {
    const pushEnv = await pushOnlyThisBranch(rule, checkout, options);
    const pushArguments = await getPushArguments(git, state.branch);
    await pushWith(git, [...flags, ...pushArguments], { ...options, env: pushEnv });
    return { success: true, upstreamSet: false };
  }

  const remotes = await git(['remote']);
  if (!remotes.split('\n').includes('origin')) {
    return createIpcFailure('No remote named origin is configured for this repo.');
  }
  // Uses the full name of the branch, because a tag can have the same name.
  await pushWith(git, [...flags, '-u', 'origin', `refs/heads/${state.branch}`], options);
  await trackPushedBranch(git, state);
  return { success: true, upstreamSet: true };
}
