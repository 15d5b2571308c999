import { lstat, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import {
  assertNoGitOperationInProgress,
  findSubmoduleAtRisk,
  getParentFolders,
  hasGitEntry,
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

/** Git's file mode for a submodule. */
const SUBMODULE = '160000';

/** The user's files that were replaced by merged versions, and a commit that contains the user's versions. */
export interface ReplacedFiles {
  names: string[];
  commit: string;
}

/**
 * Finds the user's changes that were copied into chats' worktrees, and whose continuation is merged now. Returns them
 * in the form “name version”.
 */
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
 * Returns whether git was killed while it wrote this file: the file is missing or incomplete, while others already have
 * their new version.
 */
async function isHalfWritten(
  folder: string,
  name: string,
  open: FileVersions,
  coming: FileVersions,
): Promise<boolean> {
  const hasBegun = [...open].some(([other, version]) => coming.get(other) === version);
  const [current = '', complete = ''] = [open, coming].map((all) => all.get(name)?.split(' ')[1]);
  if (!hasBegun || /^0+$/.test(current)) return hasBegun;
  const read = (content: string) =>
    answerOf(runCheckpointGit(['cat-file', 'blob', content], folder)).catch(() => null);
  const beginning = await read(current);
  return beginning !== null && ((await read(complete))?.startsWith(beginning) ?? false);
}

function listNames(names: readonly string[]): string {
  const [first = '', ...others] = names.map(readablePath);
  return others.length > 0 ? `${first} and ${others.length} more` : first;
}

/**
 * Lists the user's untracked files that the merge would delete, because it puts a folder in place of a file, or a file
 * in place of a folder. Git would delete ignored ones without a warning.
 */
async function findInTheWay(
  folder: string,
  git: Git,
  added: readonly string[],
  coming: FileVersions,
): Promise<string[]> {
  const files = added.filter((name) => !coming.get(name)?.startsWith(SUBMODULE));
  const folders = [...new Set(added.flatMap(getParentFolders))].filter((name) => !coming.has(name));
  const look = (names: readonly string[], isFolderFine: boolean) =>
    names.map(async (name) => {
      const status = await lstat(pathIn(folder, name)).catch(() => null);
      if (!status) return [];
      const isRepository = isFolderFine && hasGitEntry(join(folder, readablePath(name)));
      if (isRepository) return [name];
      if (status.isDirectory() === isFolderFine) return [];
      if (isFolderFine) return [name];
      // The merge itself deletes the committed files in this folder, so only the others have to be reported.
      const list = ['--literal-pathspecs', 'ls-files', '--cached', '--others', '-z', '--'];
      const inside = splitAtNul(await git([...list, readablePath(name)]));
      return inside.length > 0 ? inside.filter((one) => !coming.has(one)) : [name];
    });
  // Doesn't report a file that is in the place of another one, because the caller compares their versions.
  const found = await Promise.all([...look(folders, true), ...look(files, false)]);
  return found.flat();
}

interface FileStates {
  /** The folder's current commit. */
  head: string;
  /** A tree with the user's uncommitted files. */
  files: string;
  merged: string;
}

/**
 * Returns whether merging would lose the user's changes to a committed file, for example because the agent has
 * committed only its own. This is the case if the merged commit has deleted the file, or if the changes can still be
 * added without a conflict. A conflict means that the chat has continued the user's changes.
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
 * Fast-forwards a folder to a merged commit, even if this replaces uncommitted changes of the user. A file is replaced
 * only if a chat has started with the same changes, and if the commit contains their newer version. Keeps the user's
 * versions in a separate commit. Fails without changing anything if any other change would be lost. Returns null if
 * nothing was replaced.
 */
export async function replaceCarriedFiles(
  folder: string,
  mergedCommit: string,
): Promise<ReplacedFiles | null> {
  await assertNoGitOperationInProgress(
    folder,
    'a merge, rebase or the like is not finished there.',
  );
  const git = gitIn(folder);
  if (await git(['ls-files', '--unmerged'])) throw new Error('it has file conflicts.');
  const lost = await findSubmoduleAtRisk(folder, 'HEAD', mergedCommit);
  if (lost) throw new Error(`it has something else at ${lost}.`);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const list = (...args: string[]) => git(args).then(splitAtNul);
  const range = ['-r', '--no-renames', '-z', head, mergedCommit];
  const coming = await parseRawList(
    await git(['diff-tree', '-r', ...RAW_LIST, head, mergedCommit]),
  );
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
    const known = await findMergedBeginnings(folder, git, mergedCommit);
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
      // The merged commit has the user's version under another name, so nothing is lost.
      if (moved.has(version)) continue;
      const isLacking = await lacksOwnChanges(folder, name, { head, files, merged: mergedCommit });
      if (isLacking) throw new Error(`it has other changes to ${readablePath(name)}.`);
    }
    if (replaced.length > 0) {
      kept = await putAside(git, { head, files, staged }, KEPT);
    }
  }
  try {
    await listAsFound(git, folder, names);
    await git(['read-tree', '-m', '-u', files, mergedCommit]).catch(async (error) => {
      const message = messageOf(error);
      if (isCutShort(message)) await takeBackWritten(folder, mergedCommit, message);
      const [, name = ''] = /Entry '(.+)' not uptodate/.exec(message) ?? [];
      const marked = name && (await git(['--literal-pathspecs', 'ls-files', '-v', '--', name]));
      // `git ls-files -v` prints “S” or a lower-case letter if git was told to ignore the file's changes.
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
  await git(['update-ref', '-m', 'merge: Fast-forward', 'HEAD', mergedCommit, head]);
  return kept && { names: replaced.map(([name]) => readablePath(name)), commit: kept.commit };
}
