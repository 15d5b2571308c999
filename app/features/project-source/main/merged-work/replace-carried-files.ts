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
  decodeGitPath,
  getGitOutput,
  joinGitPath,
  runCheckpointGit,
} from '../workspace/checkpoints/checkpoint-git';
import { isMergedIntoBase } from '../workspace/merge-checks';
import { readCarriedChanges } from '../workspace/own-work/carried-files';
import { listWorktrees } from '../workspace/worktrees/branches';
import {
  type FileVersions,
  type Git,
  gitIn,
  parseRawDiffOutput,
  RAW_LIST,
  storeUncommittedVersions,
  updateIndexFromFolder,
} from '../workspace/worktrees/file-versions';
import { type StashCommit, saveStashCommit } from '../workspace/worktrees/stash-commit';
import { isTemporaryWriteError, restorePartlyWrittenFiles } from './restore-partial-merge';

const KEPT = 'Your files before a merge replaced them';

/** Git's file mode for a submodule. */
const SUBMODULE = '160000';

/** The user's files that were replaced by merged versions, and a commit that contains the user's versions. */
export interface ReplacedFiles {
  names: string[];
  commit: string;
}

/**
 * Finds the user's changes that chats have started with, and whose later versions are being merged. Returns them in the
 * form “name version”.
 */
async function findMergedBeginnings(folder: string, git: Git, merged: string) {
  const known = new Set<string>();
  for (const { path } of await listWorktrees(folder)) {
    const carried = await readCarriedChanges(path).catch(() => null);
    if (!carried?.size) continue;
    const head = await gitIn(path)(['rev-parse', 'HEAD']);
    const changes = await git(['diff', '--name-only', '--no-renames', '-z', `HEAD...${head}`]);
    if (!changes || !(await isMergedIntoBase(folder, { base: merged, head }))) continue;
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
    getGitOutput(runCheckpointGit(['cat-file', 'blob', content], folder)).catch(() => null);
  const beginning = await read(current);
  return beginning !== null && ((await read(complete))?.startsWith(beginning) ?? false);
}

function listNames(names: readonly string[]): string {
  const [first = '', ...others] = names.map(decodeGitPath);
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
      const status = await lstat(joinGitPath(folder, name)).catch(() => null);
      if (!status) return [];
      const isRepository = isFolderFine && hasGitEntry(join(folder, decodeGitPath(name)));
      if (isRepository) return [name];
      if (status.isDirectory() === isFolderFine) return [];
      if (isFolderFine) return [name];
      // Committed files in this folder are deleted by the merge itself, so only the others are reported.
      const list = ['--literal-pathspecs', 'ls-files', '--cached', '--others', '-z', '--'];
      const inside = splitAtNul(await git([...list, decodeGitPath(name)]));
      return inside.length > 0 ? inside.filter((one) => !coming.has(one)) : [name];
    });
  // Files that the merge replaces with other files aren't reported, because the caller compares their versions.
  const blockingPaths = await Promise.all([...look(folders, true), ...look(files, false)]);
  return blockingPaths.flat();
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
 * committed only its own changes. This is the case if the merged commit has deleted the file, or if the user's changes
 * can still be added without a conflict. A conflict means that the chat has developed them further.
 */
async function lacksOwnChanges(folder: string, name: string, { head, files, merged }: FileStates) {
  const read = (state: string) =>
    runCheckpointGit(['cat-file', 'blob', `${state}:${decodeGitPath(name)}`], folder);
  const states = await Promise.all([merged, head, files].map(read));
  const [isMerged, wasCommitted, isThere] = states.map(({ code }) => code === 0);
  if (!wasCommitted || !isThere) return false;
  if (!isMerged) return true;
  const temporaryFolder = await mkdtemp(join(tmpdir(), 'merge-'));
  try {
    const paths = states.map((_, at) => join(temporaryFolder, String(at)));
    await Promise.all(states.map(({ stdout }, at) => writeFile(paths[at] ?? '', stdout, 'latin1')));
    const { code, stdout } = await runCheckpointGit(['merge-file', '-p', ...paths], folder);
    return code === 0 && stdout !== states[0]?.stdout;
  } finally {
    await rm(temporaryFolder, { recursive: true, force: true });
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
    'a merge, rebase or similar operation is in progress there.',
  );
  const git = gitIn(folder);
  if (await git(['ls-files', '--unmerged'])) throw new Error('it has file conflicts.');
  const lost = await findSubmoduleAtRisk(folder, 'HEAD', mergedCommit);
  if (lost) throw new Error(`it has other content at ${lost}.`);
  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const list = (...args: string[]) => git(args).then(splitAtNul);
  const range = ['-r', '--no-renames', '-z', head, mergedCommit];
  const mergedVersions = await parseRawDiffOutput(
    await git(['diff-tree', '-r', ...RAW_LIST, head, mergedCommit]),
  );
  const added = await list('diff-tree', '--name-only', '--diff-filter=A', ...range);
  const inTheWay = await findInTheWay(folder, git, added, mergedVersions);
  if (inTheWay.length > 0) throw new Error(`it has other content at ${listNames(inTheWay)}.`);
  const open = await list('diff-index', '--name-only', '--ignore-submodules', '-z', head);
  const names = [...new Set([...open.filter((name) => mergedVersions.has(name)), ...added])];

  const { versions, tree: files } = await storeUncommittedVersions(folder, names);
  let replaced = [...versions].filter(([name, version]) => mergedVersions.get(name) !== version);
  const staged = await git(['write-tree']);
  let kept: StashCommit | null = null;
  if (replaced.length > 0) {
    const known = await findMergedBeginnings(folder, git, mergedCommit);
    const isKnown = ([name, version]: [string, string]) => known.has(`${name} ${version}`);
    const [changed, ...others] = replaced.filter((file) => !isKnown(file));
    if (changed) {
      const isOurs =
        !others.length && (await isHalfWritten(folder, changed[0], versions, mergedVersions));
      const names = [changed, ...others].map(([name]) => name);
      if (!isOurs) throw new Error(`it has uncommitted changes to ${listNames(names)}.`);
    }
    replaced = replaced.filter(isKnown);
    const moved = new Set(mergedVersions.values());
    for (const [name, version] of replaced) {
      // Nothing is lost if the merged commit contains the user's version under another name.
      if (moved.has(version)) continue;
      const isLacking = await lacksOwnChanges(folder, name, { head, files, merged: mergedCommit });
      if (isLacking) throw new Error(`it has uncommitted changes to ${decodeGitPath(name)}.`);
    }
    if (replaced.length > 0) {
      kept = await saveStashCommit(git, { head, files, staged }, KEPT);
    }
  }
  try {
    await updateIndexFromFolder(git, folder, names);
    await git(['read-tree', '-m', '-u', files, mergedCommit]).catch(async (error) => {
      const message = messageOf(error);
      if (isTemporaryWriteError(message))
        await restorePartlyWrittenFiles(folder, mergedCommit, message);
      const [, name = ''] = /Entry '(.+)' not uptodate/.exec(message) ?? [];
      const marked = name && (await git(['--literal-pathspecs', 'ls-files', '-v', '--', name]));
      // `git ls-files -v` prints “S” or a lower-case letter for a file whose changes git was told to ignore.
      if (!/^[a-zS] /.test(marked)) throw error;
      const mark = /^s/i.test(marked) ? 'skip-worktree' : 'assume-unchanged';
      throw new Error(
        `it has changes to ${name} that git ignores until you run git update-index --no-${mark} ${name}.`,
      );
    });
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await kept?.takeBack().catch(() => {});
    throw error;
  }
  await git(['update-ref', '-m', 'merge: Fast-forward', 'HEAD', mergedCommit, head]);
  return kept && { names: replaced.map(([name]) => decodeGitPath(name)), commit: kept.commit };
}
