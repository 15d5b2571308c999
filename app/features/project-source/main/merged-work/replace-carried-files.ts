import { lstat, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import {
  assertNoGitOperationInProgress,
  findSubmoduleAtRisk,
  hasGitEntry,
  parentFoldersOf,
  splitAtNul,
} from '../../../../../base/node/git';
import {
  answerOf,
  pathIn,
  readablePath,
  runCheckpointGit,
} from '../workspace/checkpoints/checkpoint-git';
import { hasWorkOf } from '../workspace/has-work-of';
import { readCarriedChanges } from '../workspace/own-work/carried-files';
import { listWorktrees } from '../workspace/worktrees/branches';
import {
  type FileVersions,
  type Git,
  gitIn,
  listAsFound,
  parseRawList,
  RAW_LIST,
  storeOpenVersions,
} from '../workspace/worktrees/file-versions';
import { type PutAside, putAside } from '../workspace/worktrees/put-aside';
import { isCutShort, takeBackWritten } from './take-back-written';

const KEPT = 'Your files before merged work replaced them';

/** The mode of a submodule. */
const SUBMODULE = '160000';

/** The user's own files whose merged version has come, and the commit in which git keeps his. */
export interface ReplacedFiles {
  names: string[];
  commit: string;
}

/** The versions, as "name version", with which chats began whose work on these files was merged. */
async function findMergedBeginnings(folder: string, git: Git, merged: string) {
  const known = new Set<string>();
  for (const { path } of await listWorktrees(folder)) {
    const carried = await readCarriedChanges(path).catch(() => null);
    if (!carried?.size) continue;
    const head = await gitIn(path)(['rev-parse', 'HEAD']);
    const changes = await git(['diff', '--name-only', '--no-renames', '-z', `HEAD...${head}`]);
    if (!changes || !(await hasWorkOf(folder, { base: merged, head }))) continue;
    for (const name of splitAtNul(changes)) known.add(`${name} ${carried.get(name)}`);
  }
  return known;
}

/**
 * Git was ended while it wrote this very file: it is gone, or has only the beginning of its new version.
 * The files before it lie there as they are to be.
 */
async function isHalfWritten(
  folder: string,
  name: string,
  open: FileVersions,
  coming: FileVersions,
): Promise<boolean> {
  const hasBegun = [...open].some(([other, version]) => coming.get(other) === version);
  const [there = '', whole = ''] = [open, coming].map((all) => all.get(name)?.split(' ')[1]);
  if (!hasBegun || /^0+$/.test(there)) return hasBegun;
  const read = (content: string) =>
    answerOf(runCheckpointGit(['cat-file', 'blob', content], folder)).catch(() => null);
  const beginning = await read(there);
  return beginning !== null && ((await read(whole))?.startsWith(beginning) ?? false);
}

function listNames(names: readonly string[]): string {
  const [first = '', ...others] = names.map(readablePath);
  return others.length > 0 ? `${first} and ${others.length} more` : first;
}

/**
 * The files of the user's own where a folder is to come, and folders where a file is to. Git removes such
 * a file without a word when it ignores it, and it is in no commit.
 */
async function findInTheWay(
  folder: string,
  git: Git,
  added: readonly string[],
  coming: FileVersions,
): Promise<string[]> {
  const files = added.filter((name) => !coming.get(name)?.startsWith(SUBMODULE));
  const folders = [...new Set(added.flatMap(parentFoldersOf))].filter((name) => !coming.has(name));
  const look = (names: readonly string[], isFolderFine: boolean) =>
    names.map(async (name) => {
      const status = await lstat(pathIn(folder, name)).catch(() => null);
      if (!status) return [];
      const isRepository = isFolderFine && hasGitEntry(join(folder, readablePath(name)));
      if (isRepository) return [name];
      if (status.isDirectory() === isFolderFine) return [];
      if (isFolderFine) return [name];
      // What its commit has of a folder goes with it.
      const list = ['--literal-pathspecs', 'ls-files', '--cached', '--others', '-z', '--'];
      const inside = splitAtNul(await git([...list, readablePath(name)]));
      return inside.length > 0 ? inside.filter((one) => !coming.has(one)) : [name];
    });
  // Whatever else is in the place of a file shows as another version of it.
  const found = await Promise.all([...look(folders, true), ...look(files, false)]);
  return found.flat();
}

interface FileStates {
  /** The commit of the folder. */
  head: string;
  /** A tree with the user's uncommitted files. */
  files: string;
  merged: string;
}

/**
 * Whether merged work has left out the user's changes to a committed file, such as when the agent has committed only its
 * own: then they still fit into the merged version, or the work has deleted the file. After a conflict, the work counts as
 * a continuation of these changes.
 */
async function lacksOwnChanges(folder: string, name: string, { head, files, merged }: FileStates) {
  const read = (state: string) =>
    runCheckpointGit(['cat-file', 'blob', `${state}:${readablePath(name)}`], folder);
  const states = await Promise.all([merged, head, files].map(read));
  const [isMerged, wasCommitted, isThere] = states.map(({ code }) => code === 0);
  if (!wasCommitted || !isThere) return false;
  if (!isMerged) return true;
  const place = await mkdtemp(join(tmpdir(), 'merge-'));
  try {
    const paths = states.map((_, at) => join(place, String(at)));
    await Promise.all(states.map(({ stdout }, at) => writeFile(paths[at] ?? '', stdout, 'latin1')));
    const { code, stdout } = await runCheckpointGit(['merge-file', '-p', ...paths], folder);
    return code === 0 && stdout !== states[0]?.stdout;
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/**
 * Brings a folder to a commit that follows its own, though the commit changes files that are uncommitted there: those
 * that a chat took along, and whose newer version has come back with its work. The old version is put aside. Fails, and
 * changes nothing, if any of them has changed since, or if the work lacks the user's changes. Returns null if none had
 * another version.
 */
export async function replaceCarriedFiles(
  folder: string,
  merged: string,
): Promise<ReplacedFiles | null> {
  await assertNoGitOperationInProgress(
    folder,
    'a merge, rebase or the like is not finished there.',
  );
  const git = gitIn(folder);
  if (await git(['ls-files', '--unmerged'])) throw new Error('it has file conflicts.');
  const lost = await findSubmoduleAtRisk(folder, 'HEAD', merged);
  if (lost) throw new Error(`it has something else at ${lost}.`);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const list = (...args: string[]) => git(args).then(splitAtNul);
  const range = ['-r', '--no-renames', '-z', head, merged];
  const coming = await parseRawList(await git(['diff-tree', '-r', ...RAW_LIST, head, merged]));
  const added = await list('diff-tree', '--name-only', '--diff-filter=A', ...range);
  const inTheWay = await findInTheWay(folder, git, added, coming);
  if (inTheWay.length > 0) throw new Error(`it has something else at ${listNames(inTheWay)}.`);
  const open = await list('diff-index', '--name-only', '--ignore-submodules', '-z', head);
  const names = [...new Set([...open.filter((name) => coming.has(name)), ...added])];

  const { versions, tree: files } = await storeOpenVersions(folder, names);
  let replaced = [...versions].filter(([name, version]) => coming.get(name) !== version);
  const staged = await git(['write-tree']);
  let kept: PutAside | null = null;
  if (replaced.length > 0) {
    const known = await findMergedBeginnings(folder, git, merged);
    const isKnown = ([name, version]: [string, string]) => known.has(`${name} ${version}`);
    const [changed, ...others] = replaced.filter((file) => !isKnown(file));
    if (changed) {
      const isOurs = !others.length && (await isHalfWritten(folder, changed[0], versions, coming));
      const names = [changed, ...others].map(([name]) => name);
      if (!isOurs) throw new Error(`it has other changes to ${listNames(names)}.`);
    }
    replaced = replaced.filter(isKnown);
    const moved = new Set(coming.values());
    for (const [name, version] of replaced) {
      // The work has renamed the file, together with the user's changes.
      if (moved.has(version)) continue;
      const isLacking = await lacksOwnChanges(folder, name, { head, files, merged });
      if (isLacking) throw new Error(`it has other changes to ${readablePath(name)}.`);
    }
    if (replaced.length > 0) {
      kept = await putAside(git, { head, files, staged }, KEPT);
    }
  }
  try {
    await listAsFound(git, folder, names);
    await git(['read-tree', '-m', '-u', files, merged]).catch(async (error) => {
      const words = messageOf(error);
      if (isCutShort(words)) await takeBackWritten(folder, merged, words);
      const [, name = ''] = /Entry '(.+)' not uptodate/.exec(words) ?? [];
      const marked = name && (await git(['--literal-pathspecs', 'ls-files', '-v', '--', name]));
      // Such as "S", or a small letter.
      if (!/^[a-zS] /.test(marked)) throw error;
      const mark = /^s/i.test(marked) ? 'skip-worktree' : 'assume-unchanged';
      throw new Error(
        `it has changes to ${name}, which git overlooks until you run git update-index --no-${mark} ${name}.`,
      );
    });
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await kept?.takeBack().catch(() => {});
    throw error;
  }
  await git(['update-ref', '-m', 'merge: Fast-forward', 'HEAD', merged, head]);
  return kept && { names: replaced.map(([name]) => readablePath(name)), commit: kept.commit };
}
