import { readFile, rm } from 'node:fs/promises';
import { isLocalDiskFullMessage } from '../../../../shared/ipc-failure';
import { joinGitPath } from '../workspace/checkpoints/checkpoint-git';
import {
  type Git,
  getContentId,
  gitIn,
  parseFileVersions,
  RAW_LIST,
  readVersionsOfUncommittedFiles,
  updateIndexFromFolder,
} from '../workspace/worktrees/file-versions';

/**
 * Matches git's errors for a file that it can't replace, because the folder is read-only or another program uses the
 * file.
 */
export const UNREPLACEABLE_FILE = /(?:unlink old|create (?:file|directory at)) '?(.+?)'?: (.+)/;

/**
 * Returns whether git has failed only because the disk is full or a file is in use. The same command can succeed later.
 */
export const isTemporaryWriteError = (message: string): boolean =>
  isLocalDiskFullMessage(message) || UNREPLACEABLE_FILE.test(message);

/** Returns whether a file contains only the first part of its new version, because the disk was full. */
async function isHalfWritten(git: Git, path: Buffer, newVersion = ''): Promise<boolean> {
  const currentText = await readFile(path, 'latin1').catch(() => null);
  const newText = await git(['cat-file', 'blob', getContentId(newVersion)]).catch(() => '');
  return currentText !== null && newText.startsWith(currentText);
}

/**
 * Restores the files that git has already changed before it failed to write another one. Git doesn't update its index
 * in this case, so the files would look like uncommitted changes of the user.
 */
export async function undoIncompleteMerge(
  folder: string,
  commitBeingMerged: string,
  mergeErrorMessage: string,
): Promise<void> {
  const git = gitIn(folder);
  try {
    const mergedVersions = await parseFileVersions(
      await git(['diff-tree', '-r', ...RAW_LIST, 'HEAD', commitBeingMerged]),
    );
    const writtenNames: string[] = [];
    const deleteIfHalfWritten = async (name: string): Promise<void> => {
      const path = joinGitPath(folder, name);
      if (!(await isHalfWritten(git, path, mergedVersions.get(name)))) return;
      await rm(path);
      writtenNames.push(name);
    };

    const incompleteName = /unable to write file (.+)/.exec(mergeErrorMessage)?.[1] ?? '';
    // Deletes the incomplete file first to free disk space, which git may need to restore the other files.
    await deleteIfHalfWritten(incompleteName);
    const uncommitted = await readVersionsOfUncommittedFiles(folder, [...mergedVersions.keys()]);
    for (const [name, version] of uncommitted) {
      const isCompletelyWritten = mergedVersions.get(name) === version;
      if (isCompletelyWritten) writtenNames.push(name);
      else await deleteIfHalfWritten(name);
    }

    const before = await git(['write-tree']);
    try {
      await updateIndexFromFolder(git, folder, writtenNames);
      const partlyMerged = await git(['write-tree']);
      await git(['read-tree', '-m', '-u', partlyMerged, before]);
    } catch (error) {
      await git(['read-tree', '--reset', before]);
      throw error;
    }
  } catch (error) {
    console.warn(`An incomplete merge could not be undone in ${folder}:`, error);
  }
}
