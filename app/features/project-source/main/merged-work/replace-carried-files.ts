import { lstat, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getErrorMessage } from '../../../../../base/common/message-of';
import {
  assertNoGitOperationInProgress,
  findSubmoduleThatWouldLoseWork,
  getParentFolders,
  hasGitEntry,
  splitAtNul,
} from '../../../../../base/node/git';
import {
  decodeGitPath,
  getGitOutput,
  joinGitPath,
  runGitForCheckpoint,
} from '../workspace/checkpoints/checkpoint-git';
import { isMergedIntoBase } from '../workspace/merge-checks';
import { readUserChanges } from '../workspace/own-work/carried-files';
import { isDeleted } from '../workspace/own-work/user-files';
import { listWorktrees } from '../workspace/worktrees/branches';
import {
  type FileVersions,
  filterFiles,
  findDifferingStagedVersions,
  type Git,
  getContentId,
  gitIn,
  parseFileVersions,
  RAW_LIST,
  storeUncommittedFilesAsGitObjects,
  updateIndexFromFolder,
} from '../workspace/worktrees/file-versions';
import { isSubmodule } from '../workspace/worktrees/reset-submodule';
import { saveStashCommit } from '../workspace/worktrees/stash-commit';
import { isTemporaryWriteError, undoIncompleteMerge } from './restore-partial-merge';

const STASH_TITLE = 'Backup of uncommitted changes that a merge replaced';

/** The user's files that were replaced by merged versions, and a commit that contains the user's versions. */
export interface ReplacedUserFiles {
  names: string[];
  commit: string;
  /** Whether `names` contains a submodule, which git restores only with `--recurse-submodules`. */
  hasSubmodule?: boolean;
  /** Whether only staged versions were replaced, which were different from the files on disk. */
  isStaged?: boolean;
}

/**
 * Finds uncommitted changes of the user that were copied to a chat's worktree, and later merged as part of the chat's
 * commits. Each entry consists of a file's name and the version that was copied.
 */
async function findMergedUserChanges(folder: string, git: Git, mergedCommit: string) {
  const changes = new Set<string>();
  for (const { path } of await listWorktrees(folder)) {
    const changesOfUser = await readUserChanges(path).catch(() => null);
    if (!changesOfUser?.size) continue;
    const head = await gitIn(path)(['rev-parse', 'HEAD']);
    const range = `HEAD...${head}`;
    const changedByChat = await git(['diff', '--name-only', '--no-renames', '-z', range]);
    if (!changedByChat) continue;
    const isMerged = await isMergedIntoBase(folder, { base: mergedCommit, head });
    if (!isMerged) continue;
    for (const name of splitAtNul(changedByChat)) changes.add(`${name} ${changesOfUser.get(name)}`);
  }
  return changes;
}

/**
 * Returns whether git was killed while writing this file: it's missing or incomplete, but other files were already
 * updated.
 */
async function isHalfWritten(
  folder: string,
  name: string,
  currentVersions: FileVersions,
  mergedVersions: FileVersions,
): Promise<boolean> {
  const hasMergeBegun = [...currentVersions].some(
    ([other, version]) => mergedVersions.get(other) === version,
  );
  if (!hasMergeBegun) return false;
  const currentId = getContentId(currentVersions.get(name));
  const isMissing = /^0+$/.test(currentId);
  if (isMissing) return true;

  const read = (contentId: string) =>
    getGitOutput(runGitForCheckpoint(['cat-file', 'blob', contentId], folder)).catch(() => null);
  const currentText = await read(currentId);
  if (currentText === null) return false;
  const mergedText = await read(getContentId(mergedVersions.get(name)));
  return mergedText?.startsWith(currentText) ?? false;
}

function listNames(names: readonly string[]): string {
  const [first = '', ...others] = names.map(decodeGitPath);
  return others.length > 0 ? `${first} and ${others.length} more` : first;
}

/**
 * Returns existing paths that conflict with files added by a merge: a file where a folder is needed, or the reverse.
 * Skips `mergedVersions`, which the merge itself changes or deletes.
 */
async function findBlockingFiles(
  folder: string,
  git: Git,
  addedPaths: readonly string[],
  mergedVersions: FileVersions,
): Promise<string[]> {
  const readStatus = (name: string) => lstat(joinGitPath(folder, name)).catch(() => null);

  const listFilesBlockingFolder = async (name: string): Promise<string[]> => {
    const status = await readStatus(name);
    if (!status) return [];
    const isRepository = hasGitEntry(join(folder, decodeGitPath(name)));
    return isRepository || !status.isDirectory() ? [name] : [];
  };

  const listFilesBlockingFile = async (name: string): Promise<string[]> => {
    const status = await readStatus(name);
    if (!status?.isDirectory()) return [];
    const list = ['--literal-pathspecs', 'ls-files', '--cached', '--others', '-z', '--'];
    const filesInFolder = splitAtNul(await git([...list, decodeGitPath(name)]));
    if (filesInFolder.length === 0) return [name];
    return filesInFolder.filter((file) => !mergedVersions.has(file));
  };

  const files = addedPaths.filter((name) => !isSubmodule(mergedVersions.get(name)));
  const folders = [...new Set(addedPaths.flatMap(getParentFolders))].filter(
    (name) => !mergedVersions.has(name),
  );
  const pathsInTheWay = await Promise.all([
    ...folders.map(listFilesBlockingFolder),
    ...files.map(listFilesBlockingFile),
  ]);
  return pathsInTheWay.flat();
}

interface FileStates {
  /** The folder's current commit. */
  head: string;
  /** The ID of a git tree with the user's uncommitted files. */
  files: string;
  merged: string;
}

/** Returns whether the merged version of a file lacks the user's uncommitted changes. */
async function lacksOwnChanges(folder: string, name: string, { head, files, merged }: FileStates) {
  const read = async (state: string): Promise<string | null> => {
    const file = `${state}:${decodeGitPath(name)}`;
    const { code, stdout } = await runGitForCheckpoint(['cat-file', 'blob', file], folder);
    return code === 0 ? stdout : null;
  };
  const [mergedText, committedText, usersText] = await Promise.all([
    read(merged),
    read(head),
    read(files),
  ]);
  if (committedText === null || usersText === null) return false;
  if (mergedText === null) return true;

  const temporaryFolder = await mkdtemp(join(tmpdir(), 'merge-'));
  try {
    const mergedFile = join(temporaryFolder, 'merged');
    const committedFile = join(temporaryFolder, 'committed');
    const usersFile = join(temporaryFolder, 'users');
    await Promise.all([
      writeFile(mergedFile, mergedText, 'latin1'),
      writeFile(committedFile, committedText, 'latin1'),
      writeFile(usersFile, usersText, 'latin1'),
    ]);
    const addUsersChanges = ['merge-file', '-p', mergedFile, committedFile, usersFile];
    const { code, stdout } = await runGitForCheckpoint(addUsersChanges, folder);
    // The user's changes were added to the merged text as a test. If this succeeded and changed the text, the merged
    // text doesn't contain these changes yet.
    return code === 0 && stdout !== mergedText;
  } finally {
    await rm(temporaryFolder, { recursive: true, force: true });
  }
}

/**
 * Returns the name and the user's version of each uncommitted file that the merge would overwrite. Fails if overwriting
 * these files would lose changes that the merged commit doesn't contain.
 */
async function findUserFilesToOverwrite(
  folder: string,
  git: Git,
  states: FileStates,
  currentVersions: FileVersions,
  mergedVersions: FileVersions,
): Promise<[name: string, version: string][]> {
  const differingFiles = [...currentVersions].filter(
    ([name, version]) => mergedVersions.get(name) !== version,
  );
  if (differingFiles.length === 0) return [];

  // The user's uncommitted version of a file may be overwritten if this version was copied to a chat, and the chat's
  // work has since been merged.
  const mergedChanges = await findMergedUserChanges(folder, git, states.merged);
  const isMerged = ([name, version]: [string, string]) => mergedChanges.has(`${name} ${version}`);
  const unmergedNames = differingFiles.filter((file) => !isMerged(file)).map(([name]) => name);
  const [firstName] = unmergedNames;
  if (firstName !== undefined) {
    // If an earlier merge was interrupted, it left at most one incomplete file, because git writes files one at a time.
    // Such a file may be overwritten.
    const isLeftover =
      unmergedNames.length === 1 &&
      (await isHalfWritten(folder, firstName, currentVersions, mergedVersions));
    if (!isLeftover) throw new Error(`it has uncommitted changes to ${listNames(unmergedNames)}.`);
  }

  const replaced = differingFiles.filter(isMerged);
  const allMergedVersions = new Set(mergedVersions.values());
  for (const [name, version] of replaced) {
    // Skip files whose content is also in the merged commit, even under another name. Nothing is lost if they are
    // replaced.
    if (allMergedVersions.has(version)) continue;
    const wouldLoseChanges = await lacksOwnChanges(folder, name, states);
    if (wouldLoseChanges) throw new Error(`it has uncommitted changes to ${decodeGitPath(name)}.`);
  }
  return replaced;
}

async function checkOutMergedFiles(
  folder: string,
  git: Git,
  currentTree: string,
  mergedCommit: string,
): Promise<void> {
  try {
    await git(['read-tree', '-m', '-u', currentTree, mergedCommit]);
  } catch (error) {
    const message = getErrorMessage(error);
    if (isTemporaryWriteError(message)) {
      await undoIncompleteMerge(folder, mergedCommit, message);
    }
    const name = /Entry '(.+)' not uptodate/.exec(message)?.[1];
    if (!name) throw error;
    // Git starts the line with S for skip-worktree, and with a lowercase letter for assume-unchanged.
    const flaggedEntry = await git(['--literal-pathspecs', 'ls-files', '-v', '--', name]);
    if (!/^[a-zS] /.test(flaggedEntry)) throw error;
    const mark = /^s/i.test(flaggedEntry) ? 'skip-worktree' : 'assume-unchanged';
    throw new Error(
      `it has changes to ${name} that git ignores until you run git update-index --no-${mark} ${name}.`,
    );
  }
}

/**
 * Fast-forwards a folder to a merged commit. Overwrites uncommitted files whose changes have already been merged, and
 * returns these files. Lists replaced staged versions separately, because another commit contains them. Throws an error
 * if other changes would be lost.
 */
export async function fastForwardProjectFolder(
  projectFolder: string,
  mergedCommit: string,
): Promise<ReplacedUserFiles[]> {
  await assertNoGitOperationInProgress(
    projectFolder,
    'a merge, rebase or similar operation is in progress there.',
  );
  const git = gitIn(projectFolder);
  if (await git(['ls-files', '--unmerged'])) throw new Error('it has file conflicts.');
  const submoduleAtRisk = await findSubmoduleThatWouldLoseWork(projectFolder, 'HEAD', mergedCommit);
  if (submoduleAtRisk) throw new Error(`it has other content at ${submoduleAtRisk}.`);

  const head = await git(['rev-parse', '--verify', 'HEAD']);
  const list = (...args: string[]) => git(args).then(splitAtNul);
  const mergedVersions = await parseFileVersions(
    await git(['diff-tree', '-r', ...RAW_LIST, head, mergedCommit]),
  );
  const range = ['-r', '--no-renames', '-z', head, mergedCommit];
  const added = await list('diff-tree', '--name-only', '--diff-filter=A', ...range);
  const inTheWay = await findBlockingFiles(projectFolder, git, added, mergedVersions);
  if (inTheWay.length > 0) throw new Error(`it has other content at ${listNames(inTheWay)}.`);

  const uncommitted = await list('diff-index', '--name-only', '--ignore-submodules', '-z', head);
  const changedOnBothSides = uncommitted.filter((name) => mergedVersions.has(name));
  const names = [...new Set([...changedOnBothSides, ...added])];
  const { versions, tree: files } = await storeUncommittedFilesAsGitObjects(projectFolder, names);
  const staged = await git(['write-tree']);
  const states = { head, files, merged: mergedCommit };
  const replaced = await findUserFilesToOverwrite(
    projectFolder,
    git,
    states,
    versions,
    mergedVersions,
  );
  const replacedNames = replaced.map(([name]) => name);
  const stagedVersions = await findDifferingStagedVersions(git, head, staged, versions);
  const lostStagedVersions = await filterFiles(
    stagedVersions,
    (name, version) =>
      !isDeleted(version) && mergedVersions.has(name) && mergedVersions.get(name) !== version,
  );
  const lostStagedNames = [...lostStagedVersions.keys()];
  const needsBackup = replacedNames.length + lostStagedNames.length > 0;
  const stash = needsBackup
    ? await saveStashCommit(git, { head, files, staged }, STASH_TITLE)
    : null;
  try {
    await updateIndexFromFolder(git, projectFolder, names);
    await checkOutMergedFiles(projectFolder, git, files, mergedCommit);
  } catch (error) {
    await git(['read-tree', '--reset', staged]).catch(() => {});
    await stash?.discard().catch(() => {});
    throw error;
  }
  await git(['update-ref', '-m', 'merge: Fast-forward', 'HEAD', mergedCommit, head]);
  if (!stash) return [];
  const replacedFiles: ReplacedUserFiles[] = [];
  if (replacedNames.length > 0) {
    const hasSubmodule = replaced.some(([, version]) => isSubmodule(version));
    replacedFiles.push({
      names: replacedNames.map(decodeGitPath),
      commit: stash.commit,
      ...(hasSubmodule && { hasSubmodule }),
    });
  }
  if (lostStagedNames.length > 0) {
    // The second parent of a stash commit contains the staged files.
    const commit = await git(['rev-parse', `${stash.commit}^2`]);
    replacedFiles.push({ names: lostStagedNames.map(decodeGitPath), commit, isStaged: true });
  }
  return replacedFiles;
}
