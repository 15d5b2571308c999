import { inPieces, type Pieces, partsOf } from '../../../../../base/common/in-pieces';
import { listWithGit, runGit } from '../../../../../base/node/git';

const MOST_COMMITS = 1000;
const MOST_PATHS = 200;

/** Nobody writes longer files by hand. */
const LONGEST_FILE = '1m';
const SHOW = ['diff-tree', '--stdin', '-r', '--root', '--no-renames'];
/** As they are: a program of the user's own could show less. */
const AS_PATCH = ['-p', '-U0', '--full-index', '--no-ext-diff', '--no-textconv'];

/** What a commit has changed in a file. */
interface FileChange {
  /** As git heads its changes. */
  name: string;
  isNew: boolean;
  /** By the places where they are, with a sign before each; of a file that is no text what it has become. */
  hunks: string[][];
}

type Changes = ReadonlyMap<string, readonly FileChange[]>;

function* changesInPieces(patch: string): Pieces<Changes> {
  const changes = new Map<string, FileChange[]>();
  let files: FileChange[] = [];
  let file: FileChange = { name: '', isNew: false, hunks: [] };
  let content = '';
  for (const line of partsOf(patch, '\n')) {
    yield;
    if (/^[0-9a-f]{40}/.test(line)) {
      files = [];
      changes.set(line, files);
    } else if (line.startsWith('diff --git ')) {
      file = { name: line, isNew: false, hunks: [] };
      files.push(file);
      content = '';
    } else if (line.startsWith('@@')) {
      content = 'lines';
      file.hunks.push([]);
    } else if (content === 'lines') {
      if (!line.startsWith('\\')) file.hunks.at(-1)?.push(line);
    } else if (line.startsWith('new file ')) file.isNew = true;
    else if (line.startsWith('index ')) content = /\.\.[0-9a-f]+/.exec(line)?.[0] ?? '';
    else if (line.startsWith('Binary files ')) file.hunks.push([content]);
  }
  return changes;
}

/** What each commit changes, or what lies between two trees. Longer files are compared as a whole. */
async function readChanges(
  checkout: string,
  ids: readonly string[],
  paths: readonly string[] = [],
  longest = LONGEST_FILE,
): Promise<Changes> {
  const settings = ['-c', `core.bigFileThreshold=${longest}`, '-c', 'core.quotePath=false'];
  const patch = await runGit(
    [...settings, '--literal-pathspecs', ...SHOW, ...AS_PATCH, '--', ...paths],
    checkout,
    {
      input: `${ids.join('\n')}\n`,
      encoding: 'latin1',
    },
  );
  return inPieces(changesInPieces(patch));
}

/** The files that the commits change; none where those are too many to name. */
async function listPaths(checkout: string, ids: readonly string[]): Promise<string[]> {
  const list = [...SHOW, '--no-commit-id', '--name-only', '-z'];
  const names = new Set(await listWithGit(list, checkout, { input: `${ids.join('\n')}\n` }));
  return names.size > MOST_PATHS ? [] : [...names];
}

/** What of a commit lies in others as well. */
export interface Held {
  /** Absent where it has none that could be compared. */
  lines?: readonly string[];
  /** Of the files in which they are. */
  names?: readonly string[];
  /** So much that it is no accident. */
  isMost: boolean;
  /** Though it may be all, it is no more than two people who need the same write alike. */
  isFew?: boolean;
  /** Nothing else was added. */
  isAll?: boolean;
  /** Of less than that, what nobody writes again by accident: keys and long sentences. */
  unusual?: readonly string[];
}
export type HeldLines = ReadonlyMap<string, Held>;

/**
 * Commits that look new to git beside what others have changed, or squashed into one, though other branches
 * have each of their lines. What was taken out on the way, such as a key, is in none of its commits. The newest
 * of the ids come first. Of those that are held elsewhere only the lines count that are.
 */
export async function findWithKnownLines(
  checkout: string,
  ids: readonly string[],
  branches: readonly string[],
  held: HeldLines = new Map(),
): Promise<ReadonlySet<string>> {
  const range = ['rev-list', '--no-merges', ...branches, `^${ids.at(-1)}`];
  if (ids.length === 0 || !(await runGit([...range, '--max-count=1', '--'], checkout)))
    return new Set();
  const paths = await listPaths(checkout, ids);
  const limited = ['--literal-pathspecs', ...range, `--max-count=${MOST_COMMITS}`, '--', ...paths];
  const others = (await runGit(limited, checkout)).split('\n').filter(Boolean);
  if (others.length === 0) return new Set();
  const partsOf = (files: readonly FileChange[]) =>
    files.flatMap(({ name, hunks }) => [name, ...hunks.flat()]);
  const known = new Set(
    [...(await readChanges(checkout, others, paths)).values()].flatMap(partsOf),
  );
  const changes = await readChanges(checkout, ids);
  // Whoever squashes them has nothing to take out of what came in between.
  for (const line of [...changes.values()].flat().flatMap(({ hunks }) => hunks.flat())) {
    if (line.startsWith('+')) known.add(`-${line.slice(1)}`);
  }
  const linesOf = (id: string) => held.get(id)?.lines ?? partsOf(changes.get(id) ?? []);
  return new Set(ids.filter((id) => linesOf(id).every((line) => known.has(line))));
}

/** What programs write is the same for everybody. */
export const IS_LOCK_FILE =
  /(?:[.-]lock(?:b|file)?(?:\.(?:json|ya?ml|hcl|toml))?|\.sum|\.resolved|npm-shrinkwrap\.json)"?$/;
/** The same, but it may hold what it was made from, such as a key. */
const IS_GENERATED = /(?:[./_-]generated(?:__)?[./].*|\.snap|\.pb\.\w+)"?$/;
/** So many lines of a file are no accident, whatever else its commit has changed. */
const FEW_LINES = 3;

/** What stays of a line where an agent formats or moves it; nothing of mere signs. */
export const wordsIn = (line: string): string => line.replace(/[^0-9A-Za-z\x80-\xff]+/g, '');

function markOf({ name }: FileChange, line: string): string {
  if (line.startsWith('..')) return /[^.0]/.test(line) ? line : `${name}\n`;
  const words = wordsIn(line);
  // What is taken out tells something in its own file alone.
  return words && line.startsWith('-') ? `${name}\n${words}` : words;
}

/** A formatter has only laid out anew what was there. */
function isLayout(hunk: readonly string[]): boolean {
  const wordsWith = (sign: string) =>
    wordsIn(hunk.filter((line) => line.startsWith(sign)).join(''));
  const before = wordsWith('-');
  return before !== '' && before === wordsWith('+');
}

/** Nobody writes the same by accident, such as a key, in whatever line it stands. */
const findKeys = (line: string): string[] =>
  line.startsWith('+')
    ? (line.slice(1).match(/[\w-]{16,}/g) ?? []).filter(
        (word) => /\d/.test(word) && /[a-z]/i.test(word),
      )
    : [];

/** So many letters, and no code: two people who need the same write that alike. */
const LONG_SENTENCE = 32;
const IS_CODE = /[;{}=<>]|^\+\s*import\b/;

function findUnusual(line: string): string[] {
  const isLong = wordsIn(line).length >= LONG_SENTENCE;
  const isSentence = line.startsWith('+') && isLong && !IS_CODE.test(line);
  return isSentence ? [line.slice(1).trim()] : findKeys(line);
}

interface Comparison {
  /** A line with a key counts however it was reworded. */
  seesKeys?: boolean;
  /** Which files of the commits don't count. */
  isKnown?: (name: string) => boolean;
  /** The words of lines that don't count. */
  usual?: ReadonlySet<string>;
}

/** Both halves of its heading are the same. */
const nameIn = ({ name }: FileChange): string => name.slice(name.length / 2 + 8);

function* heldInPieces(
  changes: Changes,
  ids: readonly string[],
  { seesKeys = false, isKnown = () => false, usual = new Set() }: Comparison,
): Pieces<HeldLines> {
  const wanted = new Set(ids);
  const present = new Set<string>();
  const keys = new Set<string>();
  for (const [id, files] of changes) {
    if (wanted.has(id)) continue;
    for (const file of files) {
      for (const line of file.hunks.flat()) {
        yield;
        present.add(markOf(file, line));
        if (seesKeys) for (const key of findKeys(line)) keys.add(key);
      }
    }
  }
  const held = new Map<string, Held>();
  for (const id of ids) {
    const lines: string[] = [];
    const names: string[] = [];
    let count = 0;
    let isMost = false;
    for (const file of changes.get(id) ?? []) {
      yield;
      if (IS_LOCK_FILE.test(file.name) || isKnown(nameIn(file))) continue;
      const isGenerated = IS_GENERATED.test(file.name);
      const changed = file.hunks
        .filter((hunk) => !isLayout(hunk))
        .flat()
        .filter((line) => !isGenerated || findKeys(line).length > 0);
      const added = changed.filter((line) => !line.startsWith('-'));
      const marked = (added.length > 0 ? added : changed).map((line): [string, string] => [
        markOf(file, line),
        line,
      ]);
      const own = new Map(marked.filter(([mark]) => mark && !usual.has(mark)));
      const isThere = ([mark, line]: [string, string]) =>
        present.has(mark) || (keys.size > 0 && findKeys(line).some((key) => keys.has(key)));
      const there = [...own].filter(isThere).map(([, line]) => line);
      lines.push(...there);
      if (there.length > 0) names.push(nameIn(file));
      count += own.size;
      const isHalf = there.length > 0 && there.length * 2 >= own.size;
      if (isHalf && (file.isNew || there.length >= FEW_LINES)) isMost = true;
    }
    if (count === 0) held.set(id, { isMost: false });
    else if (lines.length > 0) {
      const isAll = lines.length === count;
      const isFew = !isMost && lines.length < FEW_LINES;
      if (lines.length * 2 >= count) isMost = true;
      const unusual: string[] = [];
      for (const line of seesKeys && (isFew || !isMost) ? lines : []) {
        yield;
        unusual.push(...findUnusual(line));
      }
      held.set(id, { lines, names, isMost, isAll, isFew, unusual });
    }
  }
  return held;
}

/**
 * The commits whose work lies in others as well, under whatever name: whoever takes a branch back, and commits
 * anew what was there, leaves no other trace. A few lines that any two people write are none.
 */
export async function findHeldLines(
  checkout: string,
  ids: readonly string[],
  others: readonly string[],
  comparison: Comparison = {},
): Promise<HeldLines> {
  if (ids.length === 0 || others.length === 0) return new Map();
  const compare = async (paths: readonly string[], longest?: string) => {
    const changes = await readChanges(checkout, [...ids, ...others], paths, longest);
    return inPieces(heldInPieces(changes, ids, comparison));
  };
  const nothing = (): HeldLines => new Map();
  try {
    return await compare([]);
  } catch {
    // Of very much work only the same files are read by line, and all others compared as a whole.
    const whole = await compare([], '1').catch(nothing);
    const paths = await listPaths(checkout, ids);
    const byLine = paths.length > 0 ? await compare(paths).catch(nothing) : nothing();
    const rest = [...whole].filter(([id, { isMost }]) => isMost || !byLine.has(id));
    return new Map([...byLine, ...rest]);
  }
}
