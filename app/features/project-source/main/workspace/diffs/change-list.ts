import { createHash, type Hash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { type PausableWork, runWithoutBlocking } from '../../../../../../base/common/pausable-work';
import { splitAtNul } from '../../../../../../base/node/git';
import type { GitDiffFileEntry, GitDiffList, GitFileStatus } from '../../../contract/diffs';
import { listNeverCommitted } from '../../publishing/never-committed';
import { parseStatusRecords, type StatusRecord } from '../../publishing/status-records';
import type { AllowedProject } from './allowed-git';
import { committedDiff, countCommits, resolveCommittedGitRange } from './committed-range';

const STATUS_OF_CODE: Record<string, GitFileStatus> = {
  '?': 'added',
  A: 'added',
  D: 'deleted',
  R: 'renamed',
};

export const statusFromCode = (code = ''): GitFileStatus => STATUS_OF_CODE[code] ?? 'modified';

function listFiles(
  records: readonly StatusRecord[],
  mode: 'staged' | 'unstaged',
): GitDiffFileEntry[] {
  const isStaged = mode === 'staged';
  const files: GitDiffFileEntry[] = [];
  for (const { kind, codes, path, oldPath } of records) {
    if (kind !== 'changed') {
      if (!isStaged) files.push({ path, status: kind });
      continue;
    }
    const code = codes[isStaged ? 0 : 1] ?? '.';
    if (/[RC]/.test(code)) files.push({ path, oldPath, status: 'renamed' });
    else if (code !== '.') files.push({ path, status: statusFromCode(code) });
  }
  return files;
}

/** Parses the output of `git diff --name-status -z`. */
function parseNameStatus(entries: readonly string[]): GitDiffFileEntry[] {
  const fields = entries[Symbol.iterator]();
  const next = () => fields.next().value ?? '';
  const files: GitDiffFileEntry[] = [];
  for (let code = next(); code; code = next()) {
    const path = next();
    files.push(
      /^[RC]/.test(code)
        ? { path: next(), oldPath: path, status: 'renamed' }
        : { path, status: statusFromCode(code[0]) },
    );
  }
  return files;
}

/** Returns a text with the size and times of a file, which changes whenever the file is written. */
function readFileTimes(path: string): string {
  try {
    const { size, mtimeNs, ctimeNs } = lstatSync(path, { bigint: true });
    return `${size}:${mtimeNs}:${ctimeNs}`;
  } catch {
    return 'missing';
  }
}

/**
 * Adds the times of all files to the hash. Reads them synchronously, which is faster than asynchronous calls for many
 * small reads.
 */
function* addTimes(
  hash: Hash,
  folder: string,
  files: readonly GitDiffFileEntry[],
): PausableWork<void> {
  for (const { path } of files) {
    hash.update(`${path}\0${readFileTimes(join(folder, path))}\0`);
    yield undefined;
  }
}

async function readCommittedList({ git }: AllowedProject): Promise<GitDiffList> {
  const range = await resolveCommittedGitRange(git);
  if (!range) return { files: [], version: 'empty', commitCount: 0 };
  const { mergeBase, head, baseRef } = range;
  const list = committedDiff(range, '--name-status', '-z', '--no-ext-diff');
  const [output, commitCount] =
    mergeBase === head ? ['', 0] : await Promise.all([git(...list), countCommits(git, range)]);
  return {
    files: parseNameStatus(splitAtNul(output)),
    version: `${mergeBase}:${head}`,
    commitCount,
    baseRef,
    head,
  };
}

/**
 * Lists the changed files without their diffs. The returned version changes whenever the list or one of the files does.
 */
export async function readChangeList(
  project: AllowedProject,
  mode: 'staged' | 'unstaged' | 'committed',
): Promise<GitDiffList> {
  if (mode === 'committed') return readCommittedList(project);
  const { git, topLevel } = project;
  const flags = ['--porcelain=v2', '-z', '--branch', '--no-ahead-behind', '--untracked-files=all'];
  const status = await git('status', ...flags);
  // The status contains the current commit and the staged version of each file. Lines about other branches and the
  // stash are left out.
  const state = splitAtNul(status).filter((record) => !/^# (?:branch\.(?!oid)|stash)/.test(record));
  const leftOut = new Set(await listNeverCommitted(topLevel, status));
  const records = parseStatusRecords(status).files.filter(({ path }) => !leftOut.has(path));
  const createList = (listed: 'staged' | 'unstaged') => ({
    files: listFiles(records, listed),
    hash: createHash('sha256').update([listed, ...state].join('\0')),
  });
  const inIndex = createList('staged');
  const staged = { files: inIndex.files, version: inIndex.hash.digest('hex') };
  if (mode === 'staged') return staged;
  const { files, hash } = createList('unstaged');
  await runWithoutBlocking(addTimes(hash, topLevel, files));
  return { files, version: hash.digest('hex'), staged };
}
