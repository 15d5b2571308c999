import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import { splitList } from '../../../../../../base/node/git';
import type { GitDiffFileEntry, GitDiffList, GitFileStatus } from '../../../contract/diffs';
import type { AllowedProject } from './allowed-git';
import { committedDiff, resolveCommittedGitRange } from './committed-range';

/** Thousands at once would keep everything else waiting. */
const FILES_AT_ONCE = 16;

const STATUS_OF_CODE: Record<string, GitFileStatus> = {
  '?': 'added',
  A: 'added',
  D: 'deleted',
  R: 'renamed',
};

export const statusFromCode = (code = ''): GitFileStatus => STATUS_OF_CODE[code] ?? 'modified';

/** Reads the short form of `git status`, whose records end with a zero byte. */
export function parseStatusRecords(
  output: string,
  mode: 'staged' | 'unstaged',
): GitDiffFileEntry[] {
  const records = splitList(output);
  const isStaged = mode === 'staged';
  const files: GitDiffFileEntry[] = [];
  for (let place = 0; place < records.length; place += 1) {
    const record = records[place] ?? '';
    const [ofIndex = ' ', ofFile = ' '] = record;
    const path = record.slice(3);
    const oldPath = /[RC]/.test(ofIndex) ? records[place + 1] : undefined;
    if (oldPath !== undefined) {
      place += 1;
      if (isStaged) files.push({ path, oldPath, status: 'renamed' });
      else if (ofFile !== ' ') files.push({ path, status: statusFromCode(ofFile) });
    } else if (record.startsWith('?? ')) {
      if (!isStaged) files.push({ path, status: 'untracked' });
    } else if (/U|^(?:AA|DD)/.test(ofIndex + ofFile)) {
      if (!isStaged) files.push({ path, status: 'conflicted' });
    } else {
      const code = isStaged ? ofIndex : ofFile;
      if (code !== ' ') files.push({ path, status: statusFromCode(code) });
    }
  }
  return files;
}

/** Reads what `git diff --name-status -z` lists. */
export function parseNameStatus(entries: readonly string[]): GitDiffFileEntry[] {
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

/** When the file was last written, or touched in any other way. */
async function timesOf(path: string): Promise<string> {
  try {
    const { size, mtimeNs, ctimeNs } = await lstat(path, { bigint: true });
    return `${size}:${mtimeNs}:${ctimeNs}`;
  } catch {
    return 'missing';
  }
}

async function readCommittedList({ git }: AllowedProject): Promise<GitDiffList> {
  const range = await resolveCommittedGitRange(git);
  if (!range) return { files: [], version: 'empty', commitCount: 0 };
  const { mergeBase, head, commitCount, baseRef } = range;
  const output = await git(...committedDiff(range, '--name-status', '-z', '--no-ext-diff'));
  return {
    files: parseNameStatus(splitList(output)),
    version: `${mergeBase}:${head}`,
    commitCount,
    baseRef,
  };
}

/** Names alone, with a version by which a reader knows that there is nothing new. */
export async function readChangeList(
  project: AllowedProject,
  mode: 'staged' | 'unstaged' | 'committed',
): Promise<GitDiffList> {
  if (mode === 'committed') return readCommittedList(project);
  const { git, topLevel } = project;
  const raw = ['--raw', '--no-abbrev', '-z', '--no-ext-diff', '--no-textconv', '--'];
  const [head, status, index] = await Promise.all([
    git('rev-parse', '--verify', '--quiet', 'HEAD').catch(() => 'unborn'),
    git('status', '--porcelain=v1', '-z', '--untracked-files=all'),
    git('diff', '--cached', ...raw),
  ]);
  const begin = (listed: 'staged' | 'unstaged') => ({
    files: parseStatusRecords(status, listed),
    hash: createHash('sha256').update([listed, head.trim(), status].join('\0')).update(index),
  });
  const inIndex = begin('staged');
  const staged = { files: inIndex.files, version: inIndex.hash.digest('hex') };
  if (mode === 'staged') return staged;
  const { files, hash } = begin('unstaged');
  const times = await someAtOnce(FILES_AT_ONCE, files, ({ path }) => timesOf(join(topLevel, path)));
  files.forEach(({ path }, place) => {
    hash.update(`${path}\0${times[place]}\0`);
  });
  return { files, version: hash.digest('hex'), staged };
}
