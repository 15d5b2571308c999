import {
  type PausableWork,
  runWithoutBlockingEventLoop,
  runWithoutPausing,
  splitIntoChunks,
} from '../../../../../base/common/pausable-work';
import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  GIT_TIMEOUT_MS,
  type GitRunOptions,
  getCheckoutRoot,
  isPrivateEnvFile,
  listNewEnvFiles,
  runGit,
  updateOutdatedSubmodules,
} from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import { areAllChangesKeptUncommitted } from './files-left-uncommitted';
import { listUncommittableChanges } from './never-committed';
import { statusRecordsInPieces } from './status-records';

const NO_PATHS: ReadonlySet<string> = new Set();

/** Parses the output of `git status --porcelain=v2` in short steps, because it may list thousands of files. */
function* publishStateInPieces(
  output: string,
  leftOut: ReadonlySet<string>,
): PausableWork<GitPublishState> {
  const { headers, files } = yield* statusRecordsInPieces(output);
  const staged = new Set<string>();
  const unstaged = new Set<string>();
  const untracked = new Set<string>();
  const conflicted = new Set<string>();
  for (const chunk of splitIntoChunks(files)) {
    for (const { kind, codes, path } of chunk) {
      if (leftOut.has(path)) continue;
      if (kind === 'untracked') untracked.add(path);
      else if (kind === 'conflicted') conflicted.add(path);
      else {
        if (codes[0] !== '.') staged.add(path);
        if (codes[1] !== '.') unstaged.add(path);
      }
    }
    yield;
  }

  const head = headers.get('branch.head');
  const commit = headers.get('branch.oid');
  const { ahead = 0, behind = 0 } =
    /\+(?<ahead>\d+)\s+-(?<behind>\d+)/.exec(headers.get('branch.ab') ?? '')?.groups ?? {};
  const changedFiles = [...new Set([...staged, ...unstaged, ...untracked, ...conflicted])];
  const localHeadSha = commit && commit !== '(initial)' ? commit : null;
  return {
    branch: head && head !== '(detached)' ? head : 'HEAD',
    localHeadSha,
    hasChanges: changedFiles.length > 0,
    hasStagedChanges: staged.size > 0,
    hasUnstagedChanges: unstaged.size + conflicted.size > 0,
    hasUntrackedChanges: untracked.size > 0,
    changedFiles,
    staged: staged.size,
    unstaged: unstaged.size,
    untracked: untracked.size,
    conflicted: conflicted.size,
    hasUpstream: Boolean(headers.get('branch.upstream')),
    hasHead: localHeadSha !== null,
    ahead: Number(ahead),
    behind: Number(behind),
  };
}

export const parsePorcelainV2Status = (output: string): GitPublishState =>
  runWithoutPausing(publishStateInPieces(output, NO_PATHS));

/** The time limit for reading the state that a panel shows. */
const PANEL_TIMEOUT_MS = 10_000;

interface StateReadOptions extends Pick<GitRunOptions, 'gitPath' | 'signal' | 'timeoutMs'> {
  /** Whether to ignore uncommitted changes inside submodules. */
  withoutSubmoduleFiles?: boolean;
  /** Whether to leave out new files with secrets, which are never committed. */
  isForCommit?: boolean;
}

/**
 * Reads the branch and the uncommitted changes of a checkout, without locking the repository. Leaves out changes that
 * Vostrel never commits, such as staged `.env` files that git ignores.
 */
export async function readGitPublishState(
  checkout: string,
  {
    gitPath,
    signal,
    timeoutMs = PANEL_TIMEOUT_MS,
    withoutSubmoduleFiles = false,
    isForCommit = false,
  }: StateReadOptions = {},
): Promise<GitPublishState> {
  const status = ['status', '--porcelain=v2', '-z', '--branch', '--ahead-behind'];
  if (withoutSubmoduleFiles) status.push('--ignore-submodules=dirty');
  const output = await runGit(
    ['--no-optional-locks', '-C', checkout, ...status, '--untracked-files=normal'],
    checkout,
    {
      gitPath,
      signal,
      timeoutMs,
      preserveOutput: true,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
    },
  );
  const state = await runWithoutBlockingEventLoop(publishStateInPieces(output, NO_PATHS), signal);
  if (!state.hasChanges) return state;
  const runOptions = { gitPath, signal, timeoutMs };
  // Git lists a new folder without its files, so any new folder may contain secrets.
  const mayContainSecrets = (path: string) => path.endsWith('/') || isPrivateEnvFile(path);
  const leavesOutSecrets = isForCommit && state.changedFiles.some(mayContainSecrets);
  const [newEnvFiles, uncommittableChanges, areChangesKeptUncommitted] = await Promise.all([
    leavesOutSecrets ? listNewEnvFiles(checkout, runOptions) : NO_PATHS,
    listUncommittableChanges(getCheckoutRoot(checkout), output, runOptions),
    areAllChangesKeptUncommitted(checkout).catch(() => false),
  ]);
  const neverCommitted = new Set([...newEnvFiles, ...uncommittableChanges]);
  // Recomputes the state from the same git output if files that must never be committed have to be left out.
  const stateForCommit =
    neverCommitted.size === 0
      ? state
      : await runWithoutBlockingEventLoop(publishStateInPieces(output, neverCommitted), signal);
  return areChangesKeptUncommitted
    ? { ...stateForCommit, areChangesKeptUncommitted }
    : stateForCommit;
}

/**
 * Returns whether there are commits to push. Git compares a branch only with its upstream, so a branch without one is
 * compared with all branches of `origin`.
 */
export async function hasCommitsToPush(
  checkout: string,
  { ahead, hasHead, hasUpstream }: GitPublishState,
): Promise<boolean> {
  if (hasUpstream || !hasHead) return ahead > 0;
  const git = (...args: string[]) => runGit(args, checkout);
  if (!(await git('remote')).split('\n').includes('origin')) return false;
  return Boolean(await git('rev-list', '--max-count=1', 'HEAD', '--not', '--remotes=origin', '--'));
}

/** Returns whether HEAD has commits that neither the local branch `branch` nor the one on `origin` contains. */
export async function isCheckoutAheadOfBranch(checkout: string, branch: string): Promise<boolean> {
  const base = [`refs/heads/${branch}`, `refs/remotes/origin/${branch}`];
  const list = ['rev-list', '--max-count=1', '--ignore-missing', 'HEAD', '--not', ...base, '--'];
  return Boolean(await runGit(list, checkout));
}

/**
 * Reads the state before a commit or a push. Git gets more time for this than when the state is only displayed. First
 * updates submodules that a merge has left at their old commits, which would otherwise look like changes.
 */
export async function readCheckoutStateForCommit(
  checkout: string,
  { timeoutMs = GIT_TIMEOUT_MS, ...options }: StateReadOptions = {},
): Promise<GitPublishState> {
  const read = () => readGitPublishState(checkout, { ...options, timeoutMs, isForCommit: true });
  const state = await read();
  if (!state.hasUnstagedChanges) return state;
  const hasMoved = await updateOutdatedSubmodules(getCheckoutRoot(checkout), options).catch(
    () => false,
  );
  return hasMoved ? read() : state;
}
