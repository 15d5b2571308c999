import {
  GIT_LIST_MAX_OUTPUT_BYTES,
  GIT_TIMEOUT_MS,
  type GitRunOptions,
  runGit,
} from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';
import { parseStatusRecords, type StatusRecord } from './status-records';

/** Reads the long form of `git status`. */
export function parsePorcelainV2Status(output: string): GitPublishState {
  const { headers, files } = parseStatusRecords(output);
  const pathsOf = (isOne: (record: StatusRecord) => boolean) =>
    new Set(files.filter(isOne).map(({ path }) => path));
  const staged = pathsOf(({ kind, codes }) => kind === 'changed' && codes[0] !== '.');
  const unstaged = pathsOf(({ kind, codes }) => kind === 'changed' && codes[1] !== '.');
  const untracked = pathsOf(({ kind }) => kind === 'untracked');
  const conflicted = pathsOf(({ kind }) => kind === 'conflicted');

  const head = headers.get('branch.head');
  const commit = headers.get('branch.oid');
  const [, ahead = 0, behind = 0] =
    /\+(\d+)\s+-(\d+)/.exec(headers.get('branch.ab') ?? '')?.map(Number) ?? [];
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
    ahead,
    behind,
  };
}

/** For a panel, which waits for it. */
const PANEL_TIMEOUT_MS = 10_000;

interface StateReadOptions extends Pick<GitRunOptions, 'gitPath' | 'signal' | 'timeoutMs'> {
  /** What is not committed in a submodule is no change of the checkout. */
  withoutSubmoduleFiles?: boolean;
}

/** Never changes the repository, nor keeps others from doing so. */
export async function readGitPublishState(
  checkout: string,
  {
    gitPath,
    signal,
    timeoutMs = PANEL_TIMEOUT_MS,
    withoutSubmoduleFiles = false,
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
  return parsePorcelainV2Status(output);
}

/** The publish state for whoever commits or sends it: in a large project git may need longer than a panel waits. */
export const readStateForCommit = (
  checkout: string,
  { timeoutMs = GIT_TIMEOUT_MS, ...options }: StateReadOptions = {},
): Promise<GitPublishState> => readGitPublishState(checkout, { ...options, timeoutMs });
