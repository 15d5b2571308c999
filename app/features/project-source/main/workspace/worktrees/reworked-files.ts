import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { runGit } from '../../../../../../base/node/git';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { answerOf, pathIn, readablePath, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { listNewFiles } from './carry-changes';
import { findCheckout } from './checkout';
import { type FileVersions, filterFiles, type Git, gitIn, readOpenVersions } from './file-versions';
import { isSubmodule } from './submodule-at-commit';

/** Nobody formats or writes longer ones by hand. */
const LARGEST_COMPARED = 1024 * 1024;
const MOST_COMPARED = 1000;
const LEAST_IN_COMMON = '40%';
/** Many files begin so. Git calls them by one of these ids, as the repository names its objects. */
export const EMPTY_FILES = [
  'e69de29bb2d1d6434b8b29ae775ad8c2e48c5391',
  '473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813',
];

/** Of what came along, the files that no commit has. */
async function listNeverCommitted(worktree: string, carried: FileVersions): Promise<string[]> {
  const isFile = (_name: string, version: string) => !/^0+ /.test(version) && !isSubmodule(version);
  const names = [...(await filterFiles(carried, isFile)).keys()];
  if (names.length === 0) return [];
  const plain = names.filter((name) => !name.includes('\n'));
  const stdin = Buffer.from(plain.map((name) => `HEAD:${name}\n`).join(''), 'latin1');
  const asked = runCheckpointGit(['cat-file', '--batch-check=%(objectname)'], worktree, { stdin });
  const answers = (await answerOf(asked)).split('\n');
  const committed = new Set(plain.filter((_, place) => /^[0-9a-f]+$/.test(answers[place] ?? '')));
  return names.filter((name) => !committed.has(name));
}

/** Texts as a tree in which they are called by a letter and their place in the list. */
const treeOf = (git: Git, letter: string, contents: readonly string[]) =>
  git(
    ['mktree', '-z'],
    contents.map((id, place) => `100644 blob ${id}\t${letter}${place}`),
  );

async function storeFiles(folder: string, names: readonly string[]): Promise<string[]> {
  const input = names.map((name) => `${readablePath(name)}\n`).join('');
  return (await runGit(['hash-object', '-w', '--stdin-paths'], folder, { input })).split('\n');
}

function listComparable(folder: string, names: readonly string[]): string[] {
  const isText = (name: string) => {
    const status = name.includes('\n') ? undefined : statusAtOnce(pathIn(folder, name));
    return status?.isFile() && status.size > 0 && status.size <= LARGEST_COMPARED;
  };
  return names.slice(0, MOST_COMPARED).filter(isText);
}

/**
 * Of new texts those that git takes for files that are gone, though they were changed as well: by their places
 * in the list.
 */
export async function findSimilarTexts(
  worktree: string,
  gone: readonly string[],
  added: readonly string[],
): Promise<Map<number, string>> {
  if (gone.length === 0 || added.length === 0) return new Map();
  const { repoRoot: project } = await findCheckout(worktree, worktree);
  const before = listComparable(project, gone);
  if (before.length === 0) return new Map();
  const git = gitIn(worktree);
  const sides = [
    await treeOf(git, 'a', await storeFiles(project, before)),
    await treeOf(git, 'b', added.slice(0, MOST_COMPARED)),
  ];
  const pairs = [`--find-copies=${LEAST_IN_COMMON}`, '--diff-filter=CR', '--name-status'];
  const found = (await git(['diff-tree', ...pairs, ...sides])).matchAll(/\ta(\d+)\tb(\d+)$/gm);
  return new Map([...found].map(([, from, to]) => [Number(to), before[Number(from)] ?? '']));
}

/** The same of new files in the worktree, by their names. */
async function findSimilar(
  worktree: string,
  gone: readonly string[],
  added: readonly string[],
): Promise<Map<string, string>> {
  const after = gone.length > 0 ? listComparable(worktree, added) : [];
  if (after.length === 0) return new Map();
  const found = await findSimilarTexts(worktree, gone, await storeFiles(worktree, after));
  return new Map([...found].map(([place, from]) => [after[place] ?? '', from]));
}

/** Tells the new files that came along, each with its name, from all others. */
function* sortNewFiles(
  present: readonly string[],
  own: readonly string[],
): Pieces<{ found: Map<string, string>; added: string[] }> {
  const isOwn = new Set(own);
  const found = new Map<string, string>();
  const added: string[] = [];
  for (const name of present) {
    yield;
    if (isOwn.has(name)) found.set(name, name);
    else added.push(name);
  }
  return { found, added };
}

/**
 * The new files that hold what the user has never committed, after the agent has changed, moved or copied it:
 * by their names now, each with the name under which it came along.
 */
export async function findReworkedFiles(
  worktree: string,
  carried: FileVersions,
): Promise<ReadonlyMap<string, string>> {
  const own = await listNeverCommitted(worktree, carried);
  if (own.length === 0) return new Map();
  const present = await listNewFiles(worktree);
  const { found, added } = await inPieces(sortNewFiles(present, own));
  if (added.length === 0) return found;
  const versions = await readOpenVersions(worktree, added);
  const byContent = new Map(own.map((name) => [carried.get(name)?.split(' ')[1], name]));
  for (const [name, version] of versions) {
    const [, content = ''] = version.split(' ');
    const origin = byContent.get(content);
    if (origin && !EMPTY_FILES.includes(content)) found.set(name, origin);
  }
  const isSeen = new Set(found.values());
  const gone = own.filter((name) => !isSeen.has(name));
  const others = added.filter((name) => !found.has(name));
  return new Map([...found, ...(await findSimilar(worktree, gone, others))]);
}
