import { randomUUID } from 'node:crypto';
import {
  environmentForGitCommand,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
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

/** One commit for one branch of one address, and the local branch that it must come from. */
export interface GitPushTarget {
  url: string;
  /** The name under which the checkout remembers where its branch went. */
  remote: string;
  branch: string;
  sha: string;
  localBranch: string;
  /** The commit there that the branch has replaced; any other stays. */
  replaces?: string;
}

interface GitPushOptions extends GitRunOptions {
  target?: GitPushTarget;
  /** Refuses to go wherever git's settings would send the push instead. */
  strictRemoteUrl?: boolean;
  setUpstream?: boolean;
  /** The caller looks by himself whether the target has arrived. */
  isSeenLater?: boolean;
  /** Signs git in to a strict target; without it the user's own sign-in serves. */
  resolveTransport?: (url: string) => Promise<{ url: string; env: NodeJS.ProcessEnv }>;
}

type GitPushResult =
  { success: true; upstreamSet: boolean } | { success: false; error: string; code?: 'UNBORN_HEAD' };

export class GitBranchSyncError extends Error {
  override readonly name = 'GitBranchSyncError';

  constructor(
    /** Whether the push itself failed, or the proof that it arrived. */
    readonly phase: 'push' | 'verify',
    cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : 'Git synchronization failed.', { cause });
  }
}

export type Git = (args: readonly string[], options?: GitRunOptions) => Promise<string>;

/** Of git's commands here, this one alone runs a hook of the project. */
const pushWith = (git: Git, args: readonly string[], { env, timeoutMs }: GitPushOptions) =>
  git(['push', ...args], { timeoutMs: timeoutMs ?? GIT_HOOK_TIMEOUT_MS, ...(env && { env }) });

interface RenamedRemote {
  remote: string;
  name: string;
}

/**
 * With a remote's branches under another name of it, too: a hook such as that of Git LFS knows by them what is
 * there already, and would else look through the whole history.
 */
function withRefsOf(refs: string, { remote, name }: RenamedRemote): string {
  const known = `refs/remotes/${remote}/`;
  const found = refs.split('\n').filter((line) => line.startsWith(known));
  const renamed = found.map((line) => `refs/remotes/${name}/${line.slice(known.length)}`);
  return [refs, ...renamed].join('\n');
}

/**
 * The checkout as it is now, which commands with the copy's environment go on to see. A remote can have another
 * name there.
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

/** Whether git reads from the address itself. */
export const isReadAddressKept = async (git: Git, env: NodeJS.ProcessEnv, url: string) =>
  (await git(['ls-remote', '--get-url', url], { env })) === url;

/** The same, for writing too. */
async function isAddressKept(git: Git, env: NodeJS.ProcessEnv, listing: string, url: string) {
  if (!(await isReadAddressKept(git, env, url))) return false;
  return parseGitSettings(listing).every(
    ({ key, value }) => !/^url\..*\.pushinsteadof$/is.test(key) || !url.startsWith(value),
  );
}

/** The remote's own name where it leads to the same place: hooks know by it what is there already. */
async function findKnownName(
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

/** Pushes exactly the target, and answers only when the remote has shown it. */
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
  // The remote has a name only for these commands: nothing is written into the settings.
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
    const known = strictRemoteUrl ? null : await findKnownName(git, env, target);
    const pushed = [...flags, '--', known ?? pinned, `${sha}:refs/heads/${branch}`];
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

/** By `matching` git would push all branches that the remote knows, by `nothing` none. */
async function onlyThisBranch(
  rule: string,
  checkout: string,
  { env, gitPath = resolvedGitPath }: GitPushOptions,
): Promise<NodeJS.ProcessEnv | undefined> {
  if (rule !== 'matching' && rule !== 'nothing') return env;
  const signedIn = env ?? (await environmentForGitCommand(['push'], checkout, gitPath));
  return withGitSettings(signedIn, [{ key: 'push.default', value: 'simple' }]);
}

/** The place that a remote's own rule names for the branch: by itself, git would push all others that it names. */
async function whereSent(git: Git, branch: string): Promise<string[]> {
  const ref = `refs/heads/${branch}`;
  const format = '--format=%(push:remotename) %(push:remoteref)';
  const [remote = '', place] = (await git(['for-each-ref', format, ref])).split(' ');
  return place ? [remote, `${ref}:${place}`] : [];
}

/** It follows the trunk where it began, as git has it when told no better, and must not go there. */
async function followsTrunk(git: Git, branch: string): Promise<boolean> {
  if (TRUNKS.includes(branch)) return false;
  const format = '--format=%(push:remotename) %(upstream:remotename) %(upstream:remoteref)';
  const followed = await git(['for-each-ref', format, `refs/heads/${branch}`]);
  return TRUNKS.some((trunk) => followed === `origin origin refs/heads/${trunk}`);
}

/**
 * A clone of a single branch, as people make of large repositories, would not know where it has pushed
 * another. With a star, later fetches don't fail once the branch is gone there.
 */
async function followPushedBranch(git: Git, { branch, localHeadSha }: GitPublishState) {
  if (await git(['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`])) return;
  const tracked = `refs/remotes/origin/${branch}`;
  const followed = `+refs/heads/${branch}*:${tracked}*`;
  await git(['config', '--add', 'remote.origin.fetch', followed]);
  await git(['update-ref', tracked, localHeadSha ?? '']);
}

/** Pushes the branch that is checked out. The caller holds the checkout's lock. */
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
  // With a chat's work go no tags of the user's own, whatever he has set for himself.
  const flags = isChatWorktree(checkout) ? ['--no-follow-tags'] : [];
  const rule = await git(['config', 'push.default']).catch(returnOnGitError('simple'));
  const isUsersRule = ['upstream', 'tracking', 'current'].includes(rule);
  if (state.hasUpstream && (isUsersRule || !(await followsTrunk(git, state.branch)))) {
    const found = { ...options, env: await onlyThisBranch(rule, checkout, options) };
    await pushWith(git, [...flags, ...(await whereSent(git, state.branch))], found);
    return { success: true, upstreamSet: false };
  }
  if (!(await git(['remote'])).split('\n').includes('origin')) {
    return createIpcFailure('No remote named origin is configured for this repo.');
  }
  // In full: a tag can have the same name.
  await pushWith(git, [...flags, '-u', 'origin', `refs/heads/${state.branch}`], options);
  await followPushedBranch(git, state);
  return { success: true, upstreamSet: true };
}
