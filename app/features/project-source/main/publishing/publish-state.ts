import {
  GIT_INTERACTIVE_STATUS_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  runGit,
} from '../../../../../base/node/git';
import type { GitPublishState } from '../../contract/publish-state';

const ESCAPED: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** The path as it is on the disk; between double quotes git escapes what is not plain text. */
function unquote(path: string): string {
  if (!/^".*"$/s.test(path)) return path;
  const parts = path.slice(1, -1).match(/\\[0-7]{3}|\\.|[^\\]+/gs) ?? [];
  const bytes = parts.map((part) => {
    if (!part.startsWith('\\')) return Buffer.from(part);
    const code = part.slice(1);
    const byte = code.length === 3 ? Number.parseInt(code, 8) : ESCAPED[code];
    return Buffer.from([byte ?? code.charCodeAt(0)]);
  });
  return Buffer.concat(bytes).toString();
}

const afterBlanks = (record: string, count: number) => record.split(' ').slice(count).join(' ');

/** Reads the long form of `git status`, whose records end with a zero byte or with their line. */
export function parsePorcelainV2Status(output: string): GitPublishState {
  const isLines = !output.includes('\0');
  const records = output.split(isLines ? '\n' : '\0').filter(Boolean);
  const staged = new Set<string>();
  const unstaged = new Set<string>();
  const untracked = new Set<string>();
  const conflicted = new Set<string>();
  const headers = new Map<string, string>();

  for (let place = 0; place < records.length; place += 1) {
    const record = records[place] ?? '';
    /** The path that begins after so many blanks. */
    const add = (paths: Set<string>, blanks: number) => {
      const written = afterBlanks(record, blanks);
      const path = isLines ? unquote(written.split('\t')[0] ?? '') : written;
      if (path) paths.add(path);
    };
    switch (record.slice(0, 2)) {
      case '# ':
        headers.set(record.split(' ')[1] ?? '', afterBlanks(record, 2).trim());
        break;
      case '? ':
        add(untracked, 1);
        break;
      case 'u ':
        add(conflicted, 10);
        break;
      case '1 ':
      case '2 ': {
        const isMoved = record.startsWith('2');
        if (record[2] !== '.') add(staged, isMoved ? 9 : 8);
        if (record[3] !== '.') add(unstaged, isMoved ? 9 : 8);
        // Where it was moved from.
        if (isMoved && !isLines) place += 1;
        break;
      }
    }
  }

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

/** Never changes the repository, nor keeps others from doing so. */
export async function readGitPublishState(
  checkout: string,
  {
    gitPath,
    signal,
    timeoutMs = GIT_INTERACTIVE_STATUS_TIMEOUT_MS,
    withoutSubmoduleFiles = false,
  }: Pick<GitRunOptions, 'gitPath' | 'signal' | 'timeoutMs'> & {
    /** What is not committed in a submodule is no change of the checkout. */
    withoutSubmoduleFiles?: boolean;
  } = {},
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
