import { createHash } from 'node:crypto';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
  splitLazily,
} from '../../../../../../base/common/pausable-work';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../../base/node/git';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { listCommitChanges } from '../worktrees/commit-changes';
import type { LoggedCommit } from '../worktrees/commit-log';

const MAX_PATHS = 200;
const MAX_COMMITS = 1000;
/** Makes git treat files of more than 1 MB as binary, so that it doesn't compare their lines. */
const SETTINGS = ['-c', 'core.bigFileThreshold=1m', '--literal-pathspecs'];
/** Options for a diff that doesn't depend on the user's git settings. */
const PATCH =
  '-p -U0 --no-renames --full-index --no-prefix --diff-algorithm=default --indent-heuristic --no-ext-diff --no-textconv --no-color'.split(
    ' ',
  );
const LOG = ['log', '--format=%x00%H%x09%P%x09%s', '--root', '--cc', ...PATCH];

interface ChangedFile {
  /** The blob ID of the file's content after the change. */
  content: string;
  /**
   * The added and removed lines, and a changed mode, each with the name of the file. For a binary file, the ID of its new
   * content. Merge commits only have lines that differ from all of their parents.
   */
  lines: string[];
}

/** The changed files of each commit, by the commit's ID. Uncommitted changes have an empty ID. */
type Changes = ReadonlyMap<string, readonly ChangedFile[]>;

function* parseChanges(patch: string): PausableWork<Changes> {
  let files: ChangedFile[] = [];
  const commits = new Map([['', files]]);
  let file: ChangedFile = { content: '', lines: [] };
  // Within the changed lines of a file, each line begins with one sign, or with one for each parent of a merge commit.
  let [header, signCount] = ['', 0];
  for (const line of splitLazily(patch, '\n')) {
    yield;
    if (line.startsWith('\0')) {
      const [id = '', parents = '', subject = ''] = line.slice(1).split('\t');
      const isMerge = parents.includes(' ');
      [files, header, signCount] = [isMerge ? [] : [{ content: '', lines: [subject] }], '', 0];
      commits.set(id, files);
    } else if (line.startsWith('diff --')) {
      if (!header) files.length = 0;
      [header, signCount] = [line.replace(/^diff --cc (.*)/, 'diff --git $1 $1'), 0];
      file = { content: '', lines: header === line ? [header] : [] };
      files.push(file);
    } else if (line.startsWith('@@')) signCount = line.indexOf(' ') - 1;
    else if (signCount > 0) {
      const signs = /^(?:\++|-+)/.exec(line)?.[0] ?? '';
      if (signs.length >= signCount) file.lines.push(`${line.slice(signCount - 1)}\n${header}`);
    } else if (line.startsWith('index ')) file.content = /\.\.([0-9a-f]+)/.exec(line)?.[1] ?? '';
    else if (line.startsWith('Binary files ')) file.lines.push(`${file.content}\n${header}`);
    else if (line.startsWith('new mode ')) file.lines.push(`${line}\n${header}`);
  }
  return commits;
}

/** Runs a git command that prints a patch, and returns the changes in it. */
async function readChanges(checkout: string, ...command: string[]): Promise<Changes> {
  const whole = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, preserveOutput: true };
  const options = { ...whole, encoding: 'latin1' as const };
  const patch = await runGit([...SETTINGS, ...command], checkout, options);
  return runWithoutBlockingEventLoop(parseChanges(patch));
}

async function readCommits(
  checkout: string,
  ids: readonly string[],
  paths: Iterable<string> = [],
  options: readonly string[] = [],
): Promise<Changes> {
  if (ids.length === 0) return new Map();
  const range = ['--no-walk=unsorted', '--ignore-missing', ...ids, '--', ...paths];
  return readChanges(checkout, ...LOG, ...options, ...range);
}

/** Leaves out merge commits that only combine the changes of their parents. */
export async function excludePlainMerges(checkout: string, commits: readonly LoggedCommit[]) {
  const merges = commits.flatMap(({ id, parents }) => (parents.length > 1 ? id : []));
  const changes = await readCommits(checkout, merges, [], ['--find-renames']);
  return commits.filter(({ id }) => !changes.has(id) || getLines(changes.get(id)).length > 0);
}

/** If there are too many paths, returns an empty list, which makes git compare all files. */
const limitPaths = (names: ReadonlySet<string>) =>
  names.size > MAX_PATHS ? [] : Array.from(names, decodeGitPath);

const getLines = (files: readonly ChangedFile[] = []): string[] =>
  files.flatMap(({ lines }) => lines);

function* findMissingCommits(commits: Changes, others: readonly Changes[]): PausableWork<string[]> {
  const knownLines = new Set<string>();
  for (const line of others.flatMap((changes) => getLines([...changes.values()].flat()))) {
    yield;
    knownLines.add(line);
  }
  for (const line of getLines([...commits.values()].flat())) {
    yield;
    if (line.startsWith('+')) knownLines.add(`-${line.slice(1)}`);
  }
  const isKnown = (files: readonly ChangedFile[]) =>
    getLines(files).every((line) => knownLines.has(line));
  return [...commits].flatMap(([id, files]) => (isKnown(files) ? [] : [id]));
}

/**
 * Returns the commits whose changes are missing from all of the branches. A change also counts as present if it was
 * rebased or squashed, or if it is in `mergedCommits`. Expects the newest commit first.
 */
export async function findUnmergedCommits(
  checkout: string,
  commits: readonly string[],
  branches: readonly string[],
  mergedCommits: readonly string[] = [],
): Promise<string[]> {
  if (commits.length === 0 || branches.length + mergedCommits.length === 0) return [...commits];
  try {
    const changes = await readCommits(checkout, commits);
    const mergedChanges = [await readCommits(checkout, mergedCommits)];
    if (branches.length > 0) {
      const names = (await listCommitChanges(checkout, commits)).map(({ name }) => name);
      const changedPaths = limitPaths(new Set(names));
      const range = [`--max-count=${MAX_COMMITS}`, ...branches, `^${commits.at(-1)}`];
      mergedChanges.push(await readChanges(checkout, ...LOG, ...range, '--', ...changedPaths));
    }
    return await runWithoutBlockingEventLoop(findMissingCommits(changes, mergedChanges));
  } catch {
    return [...commits];
  }
}

function* createDigests(changes: Changes): PausableWork<[content: string, digests: string[]][]> {
  const files: [string, string[]][] = [];
  for (const { content, lines } of [...changes.values()].flat()) {
    const digests: string[] = [];
    files.push([content, digests]);
    for (const line of lines) {
      yield;
      digests.push(createHash('sha256').update(line).digest('hex').slice(0, 20));
    }
  }
  return files;
}

interface FileChanges {
  worktree: string;
  names: readonly string[];
  /** The commits that contain the changes. If they are absent, the uncommitted changes are used. */
  commits?: readonly string[];
}

async function digestFiles({ worktree, names, commits }: FileChanges) {
  if (names.length === 0) return [];
  const paths = limitPaths(new Set(names));
  const changes = commits
    ? await readCommits(worktree, commits, paths)
    : await readChanges(worktree, 'diff-index', ...PATCH, 'HEAD', '--', ...paths);
  return runWithoutBlockingEventLoop(createDigests(changes));
}

/** Returns digests of all added and removed lines. */
export async function hashEachChangedLine(changes: FileChanges): Promise<string[]> {
  return (await digestFiles(changes)).flatMap(([, digests]) => digests);
}

export async function findBlobsWrittenEntirelyByUser(
  userLineHashes: ReadonlySet<string>,
  changes: FileChanges,
): Promise<ReadonlySet<string>> {
  const files = await digestFiles(changes);
  const isKnown = (digest: string) => userLineHashes.has(digest);
  return new Set(files.flatMap(([content, digests]) => (digests.every(isKnown) ? content : [])));
}
