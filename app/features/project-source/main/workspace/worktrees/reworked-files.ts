import { readFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { someAtOnce } from '../../../../../../base/common/some-at-once';
import { gitFolderOf, readBranchFile } from '../../../../../../base/node/git';
import { answerOf, pathIn, readablePath, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { originIn, readLeftOut } from './carried-changes';
import { isComparable, isWrittenAnew, readCarriedText } from './carried-texts';
import { listOf } from './carry-changes';
import { contentOf, type FileVersions, filterFiles, gitIn } from './file-versions';
import { compareWith } from './similar-texts';
import { isSubmodule } from './submodule-at-commit';

const MOST_COMPARED = 1000;
/** Nobody waits for more to be read. */
export const MOST_NEW = 10_000;
const FILES_AT_ONCE = 16;
const MOST_LIKE = 100;
const LARGEST_LIKE = 32 * 1024;
/** Many files begin so. Git calls them by one of these ids, as the repository names its objects. */
const EMPTY_FILES = [
  'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391',
  '473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813',
];

export const hasText = (content: string): boolean =>
  /[^0]/.test(content) && !EMPTY_FILES.includes(content);

/** The commit with which the worktree began: an agent may have moved since what was in it. */
export async function readStart(worktree: string): Promise<string> {
  const log = await readFile(join(gitFolderOf(worktree) ?? '', 'logs/HEAD'), 'utf8').catch(
    () => '',
  );
  return /^0+ ([0-9a-f]+) /.exec(log)?.[1] ?? 'HEAD';
}

/** Git reads its trees anew for each name that it is asked about: of many files it rather lists all that it has. */
const MOST_ASKED = 500;

/** Those of the names that any of the commits has, and perhaps others. */
async function listCommitted(
  worktree: string,
  commits: readonly string[],
  names: readonly string[],
): Promise<string[]> {
  if (names.length > MOST_ASKED) {
    const list = ['ls-tree', '-r', '-z', '--name-only', '--full-tree'];
    return (await Promise.all(commits.map((id) => listOf(worktree, ...list, id)))).flat();
  }
  const plain = names.filter((name) => !name.includes('\n'));
  const asked = commits.flatMap((commit) => plain.map((name) => ({ commit, name })));
  const lines = asked.map(({ commit, name }) => `${commit}:${name}\n`);
  const stdin = Buffer.from(lines.join(''), 'latin1');
  const ask = ['cat-file', '--batch-check=%(objecttype)'];
  const answers = (await answerOf(runCheckpointGit(ask, worktree, { stdin }))).split('\n');
  return asked.flatMap(({ name }, place) => (answers[place] === 'blob' ? [name] : []));
}

function* withoutInPieces(names: readonly string[], others: readonly string[]): Pieces<string[]> {
  const left = new Set<string>();
  for (const name of names) {
    yield;
    left.add(name);
  }
  for (const name of others) {
    yield;
    left.delete(name);
  }
  return [...left];
}

/** Of what came along, the files that no commit has: neither those with which the work began nor its last one. */
export async function listNeverCommitted(
  worktree: string,
  carried: FileVersions,
  begun?: readonly string[],
): Promise<string[]> {
  const isFile = (name: string, version: string) =>
    !/^0+ /.test(version) && !isSubmodule(version) && !isWrittenAnew(worktree, name);
  const names = [...(await filterFiles(carried, isFile)).keys()];
  if (names.length === 0) return [];
  const readCommits = async () => [
    (await readBranchFile(worktree))?.commit ?? 'HEAD',
    await readStart(worktree),
  ];
  const commits = [...new Set(begun ?? (await readCommits()))];
  return inPieces(withoutInPieces(names, await listCommitted(worktree, commits, names)));
}

function* likeInPieces(
  entries: readonly string[],
  ending: string,
  found: Set<string>,
): Pieces<void> {
  for (const entry of entries) {
    yield;
    if (found.size === MOST_LIKE) return;
    const [details = '', name = ''] = entry.split('\t');
    if (posix.extname(name) !== ending) continue;
    const [, type, id = '', size] = details.split(/ +/);
    if (type === 'blob' && Number(size) <= LARGEST_LIKE) found.add(id);
  }
}

/**
 * The committed texts of the same kind as a file, all in one, from its folder up: much in it may only be how the
 * project writes such files. What the chat has committed is none of the project's yet.
 */
export async function readCommittedLike(
  worktree: string,
  name: string,
  commit: string,
): Promise<string> {
  const found = new Set<string>();
  for (let folder = name; commit && folder !== '.' && found.size < MOST_LIKE; ) {
    folder = posix.dirname(folder);
    const below = folder === '.' ? [] : [`${readablePath(folder)}/`];
    const entries = await listOf(
      worktree,
      'ls-tree',
      '-rzl',
      '--full-tree',
      '--',
      commit,
      ...below,
    );
    await inPieces(likeInPieces(entries, posix.extname(name), found));
  }
  if (found.size === 0) return '';
  const stdin = [...found, ''].join('\n');
  return answerOf(runCheckpointGit(['cat-file', '--batch'], worktree, { stdin }));
}

/** Of very many files, an agent has rather moved those that are gone. */
function* goneFirst(
  names: readonly string[],
  isThere: (name: string) => boolean,
): Pieces<{ name: string; isThere: boolean }[]> {
  const [gone, there]: [string[], string[]] = [[], []];
  for (const name of names) {
    yield;
    (isThere(name) ? there : gone).push(name);
  }
  return [
    ...gone.map((name) => ({ name, isThere: false })),
    ...there.map((name) => ({ name, isThere: true })),
  ];
}

/**
 * Tells of new texts from which of the user's files they were made, if from any: of those that came along, and that
 * no commit has. One that is still there was copied at most.
 */
export async function compareWithOwn(
  worktree: string,
  carried: FileVersions,
  own: readonly string[],
  isThere: (name: string) => boolean,
): Promise<(text: string) => Promise<string | undefined>> {
  const leftOut = await readLeftOut(worktree);
  const isKnown = (name: string) => isThere(name) || leftOut.has(originIn(carried, name));
  const compared = (await inPieces(goneFirst(own, isKnown))).slice(0, MOST_COMPARED);
  const originals = await someAtOnce(FILES_AT_ONCE, compared, async (file) => ({
    ...file,
    text: await readCarriedText(worktree, [file.name, carried.get(file.name) ?? '']),
  }));
  const begun = ['merge-base', await readStart(worktree), 'main-worktree/HEAD'];
  // Git fails where there is none.
  const readBase = () => gitIn(worktree)(begun).catch(() => '');
  return compareWith(
    originals.filter(({ text }) => text),
    async (name) => readCommittedLike(worktree, name, await readBase()),
  );
}

/** Of new files those that have the name or the content of one that came along, each with its name then. */
function* findSame(
  added: FileVersions,
  carried: FileVersions,
  own: readonly string[],
): Pieces<Map<string, string>> {
  const found = new Map<string, string>();
  const byContent = new Map<string, string>();
  for (const name of own) {
    yield;
    if (added.has(name)) found.set(name, name);
    byContent.set(contentOf(carried.get(name)), name);
  }
  for (const [name, version] of added) {
    yield;
    const content = contentOf(version);
    const from = hasText(content) ? byContent.get(content) : undefined;
    if (from && !found.has(name)) found.set(name, from);
  }
  return found;
}

/**
 * Of new files, those that hold what the user has never committed, after the agent has changed, moved or copied it:
 * by their names now, each with the name under which it came along.
 */
export async function findReworkedFiles(
  worktree: string,
  carried: FileVersions,
  added: FileVersions,
  isThere: (name: string) => boolean,
): Promise<ReadonlyMap<string, string>> {
  const own = added.size > 0 ? await listNeverCommitted(worktree, carried) : [];
  if (own.length === 0) return new Map();
  const found = await inPieces(findSame(added, carried, own));
  const others = [...added.keys()].filter((name) => !found.has(name));
  if (others.length === 0) return found;
  const isSeen = new Set(found.values());
  const isKept = (name: string) => isSeen.has(name) || isThere(name);
  const originOf = await compareWithOwn(worktree, carried, own, isKept);
  for (const name of others.slice(0, MOST_NEW)) {
    if (!isComparable(worktree, name)) continue;
    // An agent may remove it just now.
    const text = await readFile(pathIn(worktree, name), 'latin1').catch(() => '');
    const origin = await originOf(text);
    if (origin) found.set(name, origin);
  }
  return found;
}
