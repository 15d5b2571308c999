import { inPieces, type Pieces, partsOf } from '../../../../../../base/common/in-pieces';
import { GIT_LIST_MAX_OUTPUT_BYTES, listWithGit, runGit } from '../../../../../../base/node/git';

const MOST_PATHS = 200;
const MOST_COMMITS = 1000;
/** As it is: a program of the user's own could show less. Longer files are compared as a whole. */
const SHOW =
  '-c core.bigFileThreshold=1m --literal-pathspecs log --format=%x00%H%x09%s --root -p -U0 --no-renames --full-index --no-ext-diff --no-textconv --no-color'.split(
    ' ',
  );

type Lines = ReadonlyMap<string, readonly string[]>;

/** By the commits, what they have added and taken out in which files; of one that is no text what it has become. */
function* linesInPieces(log: string): Pieces<Lines> {
  const commits = new Map<string, string[]>();
  const subjects = new Map<string[], string>();
  let lines: string[] = [];
  let [file, content, isInside] = ['', '', false];
  for (const line of partsOf(log, '\n')) {
    yield;
    if (line.startsWith('\0')) {
      const [id = '', subject = ''] = line.slice(1).split('\t');
      [lines, isInside] = [[], false];
      commits.set(id, lines);
      subjects.set(lines, subject);
    } else if (line.startsWith('diff --git ')) {
      [file, isInside] = [line, false];
      lines.push(file);
    } else if (line.startsWith('@@')) isInside = true;
    else if (isInside && !line.startsWith('\\')) lines.push(`${line}\n${file}`);
    else if (line.startsWith('index ')) content = /\.\.[0-9a-f]+/.exec(line)?.[0] ?? '';
    else if (line.startsWith('Binary files ')) lines.push(`${content}\n${file}`);
  }
  // One without changes has only its words.
  for (const [own, subject] of subjects) if (own.length === 0) own.push(subject);
  return commits;
}

function* lackingInPieces(own: Lines, others: readonly Lines[]): Pieces<string[]> {
  const known = new Set<string>();
  for (const line of others.flatMap((commits) => [...commits.values()].flat())) {
    yield;
    known.add(line);
  }
  // Whoever squashes them has nothing to take out of what came in between.
  for (const line of [...own.values()].flat()) {
    yield;
    if (line.startsWith('+')) known.add(`-${line.slice(1)}`);
  }
  return [...own].flatMap(([id, lines]) => (lines.every((line) => known.has(line)) ? [] : [id]));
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
  const read = async (...range: string[]): Promise<Lines> => {
    const whole = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, encoding: 'latin1' as const };
    return inPieces(linesInPieces(await runGit([...SHOW, ...range], checkout, whole)));
  };
  try {
    const readAlone = (some: readonly string[]) =>
      some.length > 0 ? read('--no-walk=unsorted', '--ignore-missing', ...some, '--') : new Map();
    const own = await readAlone(ids);
    const list = ['diff-tree', '--stdin', '-r', '--root', '--no-renames', '--no-commit-id'];
    const input = `${ids.join('\n')}\n`;
    const names = new Set(await listWithGit([...list, '--name-only', '-z'], checkout, { input }));
    const paths = names.size > MOST_PATHS ? [] : names;
    const range = ['--no-merges', `--max-count=${MOST_COMMITS}`, ...branches, `^${ids.at(-1)}`];
    const known = [await read(...range, '--', ...paths), await readAlone(others)];
    return await inPieces(lackingInPieces(own, known));
  } catch {
    // Whatever can't be compared is asked about.
    return [...ids];
  }
}
