import { createIpcFailure } from '../../../../../shared/ipc-failure';
import type { GitPublishState } from '../../../contract/publish-state';
import type { CollaboratorAccess } from '../../publishing/collaborator-access';
import {
  findFilesLeftUncommitted,
  readNamesOfFilesLeftUncommitted,
  recordDecisionToLeaveOut,
  rememberAskedFiles,
} from '../../publishing/files-left-uncommitted';
import { hasCommitsToPush } from '../../publishing/publish-state';
import {
  findUserFilesNeedingCommitConsent,
  type IsSentToExternalHost,
  listFilesLeftOutOfCommit,
} from '../own-work/user-consent';

/**
 * Returns whether the changes stay uncommitted because the user has decided so, and records a new decision. An earlier
 * decision applies until one of the files changes, and only if there is something else to push.
 */
export async function areChangesLeftOut(
  checkout: string,
  state: GitPublishState,
  includesUncommittedFiles: boolean | undefined,
): Promise<boolean> {
  if (includesUncommittedFiles === false) await recordDecisionToLeaveOut(checkout);
  if (includesUncommittedFiles !== undefined) return !includesUncommittedFiles;
  const isDecided = state.hasChanges && state.areChangesKeptUncommitted === true;
  return isDecided && hasCommitsToPush(checkout, state);
}

/**
 * If the next commit would include files that the user has left out by committing only the staged changes, returns the
 * question whether to include them, as a failure response. Otherwise, returns null. The question doesn't name the
 * user's own files if Vostrel asks about them separately before it commits them.
 */
export async function createQuestionAboutUncommittedFiles(
  checkout: string,
  isSent: IsSentToExternalHost,
  guest?: CollaboratorAccess,
) {
  const names = await findFilesLeftUncommitted(checkout);
  if (names.length === 0) return null;
  const leftOut = await readNamesOfFilesLeftUncommitted(checkout);
  const userFiles = new Set<string>();
  if (!guest) {
    const needingConsent = await findUserFilesNeedingCommitConsent(checkout, isSent);
    for (const name of needingConsent.keys()) userFiles.add(name);
    for (const name of await listFilesLeftOutOfCommit(checkout, isSent)) userFiles.add(name);
  }
  const uncommittedFiles = names.filter((name) =>
    guest ? guest.mayCommit(name) : !userFiles.has(name),
  );
  if (!uncommittedFiles.some((name) => leftOut.has(name))) return null;
  // If the user leaves these files out, nothing is committed, so the user's own files stay uncommitted, too.
  await rememberAskedFiles(checkout, [...uncommittedFiles, ...userFiles]);
  const error = 'Some files are not committed yet. Choose whether to commit and push them, too.';
  return { ...createIpcFailure(error, 'UNCOMMITTED_FILES'), uncommittedFiles };
}
