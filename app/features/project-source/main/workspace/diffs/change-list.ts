import { createHash, type Hash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import { splitAtNul } from '../../../../../../base/node/git';
import type { GitDiffFileEntry, GitDiffList, GitFileStatus } from '../../../contract/diffs';
import { listUncommittableChanges } from '../../publishing/never-committed';
import { parseGitStatusOutput, type StatusRecord } from '../../publishing/status-records';
import type { AllowedProject } from './allowed-git';
import {
  countCommits,
  getCommittedDiffArguments,
  resolveCommittedGitRange,
} from './committed-range';

const STATUS_OF_CODE: Record<string, GitFileStatus> = {
  '?': 'added',
  A: 'added',
  D: 'deleted',
  R: 'renamed',
};

export const statusFromCode = (code = ''): GitFileStatus => STATUS_OF_CODE[code] ?? 'modified';

/** Lists the files that have staged or unstaged changes, depending on the mode. */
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

function parseNameStatus(entries: readonly string[]): GitDiffFileEntry[] {
  const files: GitDiffFileEntry[] = [];
  let index = 0;
  while (index < entries.length) {
    const code = entries[index] ?? '';
    const path = entries[index + 1] ?? '';
    const isRenamed = /^[RC]/.test(code);
    if (isRenamed) {
      files.push({ path: entries[index + 2] ?? '', oldPath: path, status: 'renamed' });
    } else {
      files.push({ path, status: statusFromCode(code[0]) });
    }
    // The entry of a renamed file has three fields instead of two, because it contains both paths.
    index += isRenamed ? 3 : 2;
  }
  return files;
}

/** Returns a string with the size and times of a file, which changes whenever the file is written. */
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
  const version = `${mergeBase}:${head}`;
  if (mergeBase === head) return { files: [], version, commitCount: 0, baseRef, head };
  const list = getCommittedDiffArguments(range, '--name-status', '-z', '--no-ext-diff');
  const [output, commitCount] = await Promise.all([git(...list), countCommits(git, range)]);
  return { files: parseNameStatus(splitAtNul(output)), version, commitCount, baseRef, head };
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
  const neverCommitted = new Set(await listUncommittableChanges(topLevel, status));
  const records = parseGitStatusOutput(status).files.filter(
    ({ path }) => !neverCommitted.has(path),
  );
  // Drops status headers, such as the branch name, that don't affect the list of changed files.
  const relevantRecords = splitAtNul(status).filter(
    (record) => !/^# (?:branch\.(?!oid)|stash)/.test(record),
  );
  const createVersionHash = (listed: 'staged' | 'unstaged') =>
    createHash('sha256').update([listed, ...relevantRecords].join('\0'));

  const stagedList = {
    files: listFiles(records, 'staged'),
    version: createVersionHash('staged').digest('hex'),
  };
  if (mode === 'staged') return stagedList;
  const files = listFiles(records, 'unstaged');
  const hash = createVersionHash('unstaged');
  // Git's status stays the same if a changed file is changed again, so the hash also includes the files' timestamps.
  await runWithoutBlockingEventLoop(addTimes(hash, topLevel, files));
  return { files, version: hash.digest('hex'), staged: stagedList };
}
