import { inPieces, type Pieces, partsOf } from '../../../../../base/common/in-pieces';
import { ifNothing, listWithGit } from '../../../../../base/node/git';
import { findHeldLines, type Held, type HeldLines, wordsIn } from './known-lines';
import { run } from './run';
import { readCarriedChanges } from './worktrees/carried-changes';
import { listOf } from './worktrees/carry-changes';
import { storeOpenVersions } from './worktrees/file-versions';
import { readCommittedLike } from './worktrees/reworked-files';
import { kindOf } from './worktrees/similar-texts';

const LIST = ['diff-tree', '--stdin', '-r', '--root', '--no-commit-id', '--name-only', '-z'];

/** Of all files that the commits change. */
const listFiles = (checkout: string, ids: readonly string[]): Promise<string[]> =>
  listWithGit(LIST, checkout, { input: `${ids.join('\n')}\n`, encoding: 'latin1' });

/** Of all others so many can have been moved there. */
const MOST_MOVED = 1000;

/** What lies open of the commits' files, and goes with the next one: the trees before and after. */
async function readOpenWork(checkout: string, ids: readonly string[]): Promise<string[]> {
  const lists = await Promise.all([
    listOf(checkout, 'diff', '--name-only', '--no-renames', '-z', 'HEAD', '--'),
    listOf(checkout, 'ls-files', '--others', '--exclude-standard', '-z'),
  ]);
  const open = new Set(lists.flat());
  if (open.size === 0) return [];
  const same = new Set((await listFiles(checkout, ids)).filter((name) => open.has(name)));
  const carried = await readCarriedChanges(checkout);
  const others = [...open].filter((name) => !same.has(name) && !carried.has(name));
  const names = [...same, ...others.slice(0, MOST_MOVED)];
  if (names.length === 0) return [];
  const { tree } = await storeOpenVersions(checkout, names);
  return [`${await run('git', ['rev-parse', 'HEAD^{tree}'], checkout)} ${tree}`];
}

const MOST_TEXTS = 50;
const LONGEST_TEXT = 200;
/** Whatever else its user wants to see of each. */
const TEXT_ALONE = ['-h', '--no-line-number', '--no-column', '--no-color'];

/** Of texts those that the project had before a commit, such as a licence with which all files begin. */
async function findFormer(checkout: string, id: string, texts: readonly string[]) {
  const patterns = texts.slice(0, MOST_TEXTS).flatMap((text) => ['-e', text]);
  const search = ['grep', '--fixed-strings', '--only-matching', ...TEXT_ALONE, ...patterns];
  const found = await run('git', [...search, `${id}^`, '--'], checkout).catch(ifNothing(''));
  return new Set(found.split('\n'));
}

const MOST_KINDS = 8;

function* wordsInPieces(texts: readonly string[]): Pieces<ReadonlySet<string>> {
  const words = new Set<string>();
  for (const text of texts) {
    for (const line of partsOf(text, '\n')) {
      yield;
      words.add(wordsIn(line));
    }
  }
  return words;
}

/** The words of all lines that such files had in a commit: a licence, or how the project writes them. */
async function readUsual(checkout: string, commit: string, names: readonly string[]) {
  const kinds = new Map(names.map((name) => [kindOf(name), name]));
  const read = (name: string) => readCommittedLike(checkout, name, commit);
  const files = [...kinds.values()].slice(0, MOST_KINDS);
  return inPieces(wordsInPieces(commit ? await Promise.all(files.map(read)) : []));
}

/**
 * What a chat's own work has of commits that it no longer has. Whoever takes a branch back can commit anew what
 * was there, as his own and in one with other work: git doesn't tell.
 */
export async function findInWork(
  checkout: string,
  gone: readonly string[],
  work: readonly string[],
  /** The newest state of the project that is no secret. */
  sent: string,
  /** Which files don't count. */
  isKnown?: (name: string) => boolean,
): Promise<HeldLines> {
  if (gone.length === 0) return new Map();
  const all = [...work, ...(await readOpenWork(checkout, gone))];
  const comparison = { seesKeys: true, isKnown };
  const held = new Map(await findHeldLines(checkout, gone, all, comparison));
  const most = [...held].filter(([, { isMost, isFew }]) => isMost && !isFew);
  const names = most.flatMap(([, found]) => found.names ?? []);
  const usual = await readUsual(checkout, sent, names);
  const ids = usual.size > 0 ? most.map(([id]) => id) : [];
  const others = await findHeldLines(checkout, ids, all, { ...comparison, usual });
  for (const id of ids) {
    const found = others.get(id);
    if (found) held.set(id, found);
    else held.delete(id);
  }
  const textsOf = ({ unusual = [] }: Held) =>
    unusual.map((text) => Buffer.from(text, 'latin1').toString().slice(0, LONGEST_TEXT));
  const open = [...held].filter(([, { unusual }]) => unusual?.length);
  const [oldest] = open.at(-1) ?? [];
  if (!oldest) return held;
  const texts = new Set(open.flatMap(([, found]) => textsOf(found)));
  const former = await findFormer(checkout, oldest, [...texts]);
  for (const [id, found] of open) {
    if (textsOf(found).some((text) => !former.has(text)))
      held.set(id, { ...found, isMost: true, isFew: false });
  }
  return held;
}

/** Those of the user's commits that have begun, as the chat has, with files that lay open in his folder. */
export async function findWithOpenFiles(
  checkout: string,
  ids: readonly string[],
): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  if (ids.length === 0) return found;
  const carried = await readCarriedChanges(checkout);
  for (const id of carried.size > 0 ? ids : []) {
    if ((await listFiles(checkout, [id])).some((name) => carried.has(name))) found.add(id);
  }
  return found;
}

/**
 * Those with which the user has only tried what the chat had done before. Where it holds a part of them, that
 * counts alone: the rest is nothing that it has.
 */
export async function findTried(
  checkout: string,
  ids: readonly string[],
  ofChat: readonly string[],
  held?: HeldLines,
  /** When he has made them, as git writes it: a rebase makes another commit, and keeps its author's time. */
  when: '%ct' | '%at' = '%ct',
): Promise<ReadonlySet<string>> {
  const isFirstIn = (found: HeldLines, id: string) => {
    const { lines, isAll = false } = found.get(id) ?? {};
    const first = new Set(lines);
    return held ? held.get(id)?.lines?.every((line) => first.has(line)) === true : isAll;
  };
  const known = await findHeldLines(checkout, ids, ofChat);
  const tried = new Set<string>();
  for (const id of ids.filter((one) => isFirstIn(known, one))) {
    const time = await run('git', ['log', '--no-walk', `--format=${when}`, id, '--'], checkout);
    const before = ['rev-list', '--no-walk', `--before=${Number(time) - 1}`, ...ofChat, '--'];
    const older = (await run('git', before, checkout)).split('\n').filter(Boolean);
    if (isFirstIn(await findHeldLines(checkout, [id], older), id)) tried.add(id);
  }
  return tried;
}
