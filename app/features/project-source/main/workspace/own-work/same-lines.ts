import { createHash } from 'node:crypto';
import {
  type PausableWork,
  runWithPauses,
  splitLazily,
} from '../../../../../../base/common/pausable-work';
import { GIT_LIST_MAX_OUTPUT_BYTES, listWithGit, runGit } from '../../../../../../base/node/git';
import { readablePath } from '../checkpoints/checkpoint-git';

const MOST_PATHS = 200;
const MOST_COMMITS = 1000;
/** Compares longer files as a whole. */
const SETTINGS = ['-c', 'core.bigFileThreshold=1m', '--literal-pathspecs'];
/** Shows the changes themselves, whatever programs or formats the user has configured for them. */
const PATCH =
  '-p -U0 --no-renames --full-index --no-prefix --diff-algorithm=default --indent-heuristic --no-ext-diff --no-textconv --no-color'.split(
    ' ',
  );
const LOG = ['log', '--format=%x00%H%x09%s', '--root', ...PATCH];

interface ChangedFile {
  /** The ID of the new content. */
  content: string;
  /** The added and removed lines, each with the name of the file. A binary file has its new content instead. */
  lines: string[];
}

/** The files that each commit changes, by its ID. Changes outside of a log have an empty ID. */
type Changes = ReadonlyMap<string, readonly ChangedFile[]>;

function* changesInPieces(patch: string): PausableWork<Changes> {
  let files: ChangedFile[] = [];
  const commits = new Map([['', files]]);
  const subjects = new Map<ChangedFile[], string>();
  let file: ChangedFile = { content: '', lines: [] };
  let [header, isInside] = ['', false];
  for (const line of splitLazily(patch, '\n')) {
    yield;
    if (line.startsWith('\0')) {
      const [id = '', subject = ''] = line.slice(1).split('\t');
      [files, isInside] = [[], false];
      commits.set(id, files);
      subjects.set(files, subject);
    } else if (line.startsWith('diff --git ')) {
      [header, isInside] = [line, false];
      file = { content: '', lines: [header] };
      files.push(file);
    } else if (line.startsWith('@@')) isInside = true;
    else if (isInside && !line.startsWith('\\')) file.lines.push(`${line}\n${header}`);
    else if (line.startsWith('index ')) file.content = /\.\.([0-9a-f]+)/.exec(line)?.[1] ?? '';
    else if (line.startsWith('Binary files ')) file.lines.push(`${file.content}\n${header}`);
  }
  // Commits without changes are compared by their subjects.
  for (const [own, subject] of subjects) {
    if (own.length === 0) own.push({ content: '', lines: [subject] });
  }
  return commits;
}

/** Reads the changes that a git command prints. */
async function readChanges(checkout: string, ...command: string[]): Promise<Changes> {
  const whole = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, preserveOutput: true };
  const options = { ...whole, encoding: 'latin1' as const };
  return runWithPauses(changesInPieces(await runGit([...SETTINGS, ...command], checkout, options)));
}

async function readCommits(checkout: string, ids: readonly string[], paths: Iterable<string> = []) {
  if (ids.length === 0) return new Map();
  const options = ['--no-walk=unsorted', '--ignore-missing'];
  return readChanges(checkout, ...LOG, ...options, ...ids, '--', ...paths);
}

/** Git gets no paths if there are too many for a command line, and then looks at all files. */
const pathsOf = (names: readonly string[]) => (names.length > MOST_PATHS ? [] : names);

const linesOf = (files: readonly ChangedFile[]): string[] => files.flatMap(({ lines }) => lines);

function* lackingInPieces(own: Changes, others: readonly Changes[]): PausableWork<string[]> {
  const known = new Set<string>();
  for (const line of others.flatMap((commits) => linesOf([...commits.values()].flat()))) {
    yield;
    known.add(line);
  }
  // Whoever squashes them has nothing to take out of what came in between.
  for (const line of linesOf([...own.values()].flat())) {
    yield;
    if (line.startsWith('+')) known.add(`-${line.slice(1)}`);
  }
  return [...own].flatMap(([id, files]) =>
    linesOf(files).every((line) => known.has(line)) ? [] : [id],
  );
}

/**
 * Those of the commits, the newest first, whose changes some branches lack: neither under other ids, as after a
 * rebase, nor squashed into one.
 */
export async function withoutSame(
  checkout: string,
  ids: readonly string[],
  branches: readonly string[],
  /** They count as well, without what is before them. */
  others: readonly string[] = [],
): Promise<string[]> {
  if (ids.length === 0 || branches.length + others.length === 0) return [...ids];
  try {
    const own = await readCommits(checkout, ids);
    const list = ['diff-tree', '--stdin', '-r', '--root', '--no-renames', '--no-commit-id'];
    const input = `${ids.join('\n')}\n`;
    const names = new Set(await listWithGit([...list, '--name-only', '-z'], checkout, { input }));
    const paths = pathsOf([...names]);
    const range = ['--no-merges', `--max-count=${MOST_COMMITS}`, ...branches, `^${ids.at(-1)}`];
    const known = [
      await readChanges(checkout, ...LOG, ...range, '--', ...paths),
      await readCommits(checkout, others),
    ];
    return await runWithPauses(lackingInPieces(own, known));
  } catch {
    // Whatever can't be compared is asked about.
    return [...ids];
  }
}

/** Identifies the added and removed lines of each changed file, by the ID of its new content. */
function* digestsInPieces(changes: Changes): PausableWork<[content: string, digests: string[]][]> {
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

/** The changes to some files in a worktree. */
interface FileChanges {
  worktree: string;
  names: readonly string[];
  /** The commits with the changes. Without them, the uncommitted changes are meant. */
  commits?: readonly string[];
}

async function digestFiles({ worktree, names, commits }: FileChanges) {
  if (names.length === 0) return [];
  const paths = pathsOf(names.map(readablePath));
  const changes = commits
    ? await readCommits(worktree, commits, paths)
    : await readChanges(worktree, 'diff-index', ...PATCH, 'HEAD', '--', ...paths);
  return runWithPauses(digestsInPieces(changes));
}

/** Returns digests of the lines that such changes add and remove. */
export async function digestLines(changes: FileChanges): Promise<string[]> {
  return (await digestFiles(changes)).flatMap(([, digests]) => digests);
}

/** Returns the content IDs of files to which such changes add and remove only lines with these digests. */
export async function findContentsWithOnly(
  known: ReadonlySet<string>,
  changes: FileChanges,
): Promise<ReadonlySet<string>> {
  const files = await digestFiles(changes);
  return new Set(
    files.flatMap(([content, digests]) => (digests.every((one) => known.has(one)) ? content : [])),
  );
}
