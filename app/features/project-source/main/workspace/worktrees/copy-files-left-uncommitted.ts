import { VOSTREL_AUTHOR_OPTIONS } from '../../../../../../base/node/git';
import {
  copyRecordOfFilesLeftUncommitted,
  readNamesOfFilesLeftUncommitted,
} from '../../publishing/files-left-uncommitted';
import { findUserFilesUnchangedByChat } from '../own-work/user-files';
import { gitIn, storeUncommittedFilesAsGitObjects } from './file-versions';

/**
 * Copies the changes that the user has left uncommitted to the worktree in which the chat continues after a merge. They
 * stay uncommitted. Merges them with newer changes to the same files, and prefers the user's lines if both conflict.
 * Leaves out the user's changes that are still in the project folder.
 */
export async function copyFilesLeftUncommitted(source: string, worktree: string): Promise<void> {
  const recordedNames = await readNamesOfFilesLeftUncommitted(source);
  if (recordedNames.size === 0) return;
  const userFiles = await findUserFilesUnchangedByChat(source);
  const names = Array.from(recordedNames, (name) => Buffer.from(name).toString('latin1'));
  const namesToCopy = names.filter((name) => !userFiles.has(name));
  const { tree } = await storeUncommittedFilesAsGitObjects(source, namesToCopy);
  const commitTree = ['commit-tree', tree, '-p', 'HEAD', '-m', 'Files left uncommitted'];
  const commit = await gitIn(source)([...VOSTREL_AUTHOR_OPTIONS, ...commitTree]);
  const git = gitIn(worktree);
  const options = ['--no-commit', '--strategy-option=theirs', '--strategy-option=no-renames'];
  await git(['cherry-pick', ...options, commit]).catch(async (error) => {
    // If one side has deleted a file that the other one has changed, git reports a conflict, but keeps the file.
    if (!(await git(['ls-files', '--unmerged']))) throw error;
  });
  await git(['reset', '--quiet']);
  await copyRecordOfFilesLeftUncommitted(source, worktree);
}
