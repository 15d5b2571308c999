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
import { readStateForCommit } from './publish-state';

/** A commit to push, with the exact address and branch. The push fails if `localBranch` isn't at this commit. */
export interface GitPushTarget {
  url: string;
  /** The remote to store as the branch's upstream. */
  remote: string;
  branch: string;
  sha: string;
  localBranch: string;
  /** The commit on the remote that this push may replace. The push fails if the branch is at any other commit. */
  replaces?: string;
}

interface GitPushOptions extends GitRunOptions {
  target?: GitPushTarget;
  /** Refuses the push if git's settings would send it to another address. */
  strictRemoteUrl?: boolean;
  setUpstream?: boolean;
  /** Skips the check whether the remote has the commit, because the caller does this itself. */
  isSeenLater?: boolean;
  /** Returns the credentials for the target's address. Without it, git uses the user's own. */
  resolveTransport?: (url: string) => Promise<{ url: string; env: NodeJS.ProcessEnv }>;
}

type GitPushResult =
  { success: true; upstreamSet: boolean } | { success: false; error: string; code?: 'UNBORN_HEAD' };

export class GitBranchSyncError extends Error {
  override readonly name = 'GitBranchSyncError';

  constructor(
    /** Whether the push itself failed, or the check that the remote has the commit. */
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

interface RenamedRemote {
  remote: string;
  name: string;
}

/**
 * Copies a remote's branches to its temporary name. Hooks such as that of Git LFS use them to find out what the remote
 * already has, and would otherwise check the whole history.
 */
function withRefsOf(refs: string, { remote, name }: RenamedRemote): string {
  const known = `refs/remotes/${remote}/`;
  const found = refs.split('\n').filter((line) => line.startsWith(known));
  const renamed = found.map((line) => `refs/remotes/${name}/${line.slice(known.length)}`);
  return [refs, ...renamed].join('\n');
}

/**
 * Copies the settings and refs of a checkout, so that later changes don't affect commands with the copy's environment.
 * A remote's branches can also be copied under another name.
 */
export async function freezeCheckout(
  git: Git,
  env: NodeJS.ProcessEnv,
  { localBranch, sha }: Pick<FrozenGitSource, 'localBranch' | 'sha'>,
  renamed?: RenamedRemote,
): Promise<{ listing: string; frozen: FrozenGitTransport }> {
  const whole = { env, preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const names = ['objects', 'hooks', 'index', 'shallow'].flatMap((name) => ['--git-path', name]);
  const [listing, paths, found] = await Promise.all([
    git(['config', '--list', '--null'], whole),
    git(['rev-parse', '--path-format=absolute', ...names, '--show-toplevel'], { env }),
    git(['for-each-ref', '--format=%(refname) %(objectname)'], whole),
  ]);
  const [objects = '', hooks = '', index = '', shallow = '', topLevel = ''] = paths.split('\n');
  const refs = renamed ? withRefsOf(found, renamed) : found;
  const source = { objects, hooks, index, shallow, refs, topLevel, localBranch, sha };
  return { listing, frozen: await frozenGitTransport(listing, env, source) };
}

/** Returns whether git fetches from this address. Its settings may replace the address by another one. */
export const isReadAddressKept = async (git: Git, env: NodeJS.ProcessEnv, url: string) =>
  (await git(['ls-remote', '--get-url', url], { env })) === url;

/** Returns whether git fetches from and pushes to this address. Its settings may replace the address by another one. */
async function isAddressKept(git: Git, env: NodeJS.ProcessEnv, listing: string, url: string) {
  if (!(await isReadAddressKept(git, env, url))) return false;
  return parseGitSettings(listing).every(
    ({ key, value }) => !/^url\..*\.pushinsteadof$/is.test(key) || !url.startsWith(value),
  );
}

/**
 * Returns the name of the remote if it has the same address, otherwise null. Hooks use the name to find out what the
 * remote already has.
 */
async function findRemoteName(
  git: Git,
  env: NodeJS.ProcessEnv,
  { remote, url }: GitPushTarget,
): Promise<string | null> {
  const [own, wanted] = await Promise.all([
    git(['remote', 'get-url', '--push', '--all', remote], { env }).catch(returnOnGitError('')),
    git(['ls-remote', '--get-url', url], { env }),
  ]);
  return own === wanted ? remote : null;
}

async function verifyArrival(
  git: Git,
  env: NodeJS.ProcessEnv,
  pinned: string,
  { branch, remote, sha }: GitPushTarget,
  { strictRemoteUrl, isSeenLater }: GitPushOptions,
): Promise<void> {
  const tracking = `refs/remotes/${remote}/${branch}`;
  if (isSeenLater) {
    await git(['update-ref', tracking, sha]);
    return;
  }
  await git(['fetch', '--no-tags', '--', pinned, `+refs/heads/${branch}:${tracking}`], { env });
  if ((await git(['rev-parse', tracking], { env })) !== sha) {
    throw new Error('The managed remote did not confirm the pushed commit.');
  }
  if (strictRemoteUrl) await git(['update-ref', tracking, sha]);
}

/** Pushes exactly the given commit, and waits until the remote has confirmed it. */
async function pushToTarget(
  git: Git,
  state: GitPublishState,
  target: GitPushTarget,
  options: GitPushOptions,
): Promise<GitPushResult> {
  const { env: given, strictRemoteUrl = false, setUpstream = true, resolveTransport } = options;
  const { url, branch, remote, sha, localBranch, replaces } = target;
  if (state.branch !== localBranch || state.localHeadSha !== sha) {
    return createIpcFailure('The workspace branch changed before pushing. Click Publish again.');
  }
  const plain = { url, env: given ?? process.env };
  const transport =
    strictRemoteUrl && !given && resolveTransport ? await resolveTransport(url) : plain;
  // Defines a remote with this name only for the following commands, not in the repository's settings.
  const pinned = `vostrel-publish-${randomUUID()}`;
  let env = withGitSettings(transport.env, [{ key: `remote.${pinned}.url`, value: transport.url }]);

  let frozen: FrozenGitTransport | undefined;
  try {
    if (strictRemoteUrl) {
      const copy = await freezeCheckout(git, env, target, { remote, name: pinned });
      frozen = copy.frozen;
      env = frozen.env;
      for (const address of new Set([url, transport.url])) {
        if (!(await isAddressKept(git, env, copy.listing, address))) {
          return createIpcFailure('Git URL rules changed the authorized managed destination.');
        }
      }
    }
    const flags = ['--no-follow-tags', '--recurse-submodules=no'];
    if (replaces) flags.push(`--force-with-lease=refs/heads/${branch}:${replaces}`);
    const remoteName = strictRemoteUrl ? null : await findRemoteName(git, env, target);
    const pushed = [...flags, '--', remoteName ?? pinned, `${sha}:refs/heads/${branch}`];
    await pushWith(git, pushed, { ...options, env }).catch((error) => {
      throw new GitBranchSyncError('push', error);
    });
    const upstreamSet = !state.hasUpstream && setUpstream;
    try {
      await verifyArrival(git, env, pinned, target, options);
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
 * Returns the arguments for pushing a branch if the remote has push rules of its own. Without them, git would push all
 * branches that match the rules.
 */
async function getPushArguments(git: Git, branch: string): Promise<string[]> {
  const ref = `refs/heads/${branch}`;
  const format = '--format=%(push:remotename) %(push:remoteref)';
  const [remote = '', destination] = (await git(['for-each-ref', format, ref])).split(' ');
  return destination ? [remote, `${ref}:${destination}`] : [];
}

/**
 * Returns whether the branch tracks the main branch only because it started there, which is git's default. It must not
 * be pushed to the main branch.
 */
async function tracksMainBranch(git: Git, branch: string): Promise<boolean> {
  if (TRUNKS.includes(branch)) return false;
  const format = '--format=%(push:remotename) %(upstream:remotename) %(upstream:remoteref)';
  const followed = await git(['for-each-ref', format, `refs/heads/${branch}`]);
  return TRUNKS.some((trunk) => followed === `origin origin refs/heads/${trunk}`);
}

/**
 * Sets the upstream of a pushed branch. A clone of a single branch, which is common for large repositories, also needs
 * a fetch rule for it. The rule has a star, because fetches would otherwise fail after the branch is deleted on the
 * remote.
 */
async function trackPushedBranch(git: Git, { branch, localHeadSha }: GitPublishState) {
  if (await git(['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`])) return;
  const tracked = `refs/remotes/origin/${branch}`;
  const followed = `+refs/heads/${branch}*:${tracked}*`;
  await git(['config', '--add', 'remote.origin.fetch', followed]);
  await git(['update-ref', tracked, localHeadSha ?? '']);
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
  const state = await readStateForCommit(checkout, { gitPath, signal, timeoutMs });
  if (state.branch === 'HEAD') return createIpcFailure('Check out a local branch before pushing.');
  if (!state.hasHead) {
    return {
      ...createIpcFailure('Create an initial commit before pushing this branch.'),
      code: 'UNBORN_HEAD',
    };
  }
  if (target) return pushToTarget(git, state, target, options);
  // A chat's push doesn't include the user's own tags, whatever the settings say.
  const flags = isChatWorktree(checkout) ? ['--no-follow-tags'] : [];
  const rule = await git(['config', 'push.default']).catch(returnOnGitError('simple'));
  const isUsersRule = ['upstream', 'tracking', 'current'].includes(rule);
  if (state.hasUpstream && (isUsersRule || !(await tracksMainBranch(git, state.branch)))) {
    const found = { ...options, env: await pushOnlyThisBranch(rule, checkout, options) };
    await pushWith(git, [...flags, ...(await getPushArguments(git, state.branch))], found);
    return { success: true, upstreamSet: false };
  }
  if (!(await git(['remote'])).split('\n').includes('origin')) {
    return createIpcFailure('No remote named origin is configured for this repo.');
  }
  // The full name is necessary, because a tag can have the same name.
  await pushWith(git, [...flags, '-u', 'origin', `refs/heads/${state.branch}`], options);
  await trackPushedBranch(git, state);
  return { success: true, upstreamSet: true };
}
