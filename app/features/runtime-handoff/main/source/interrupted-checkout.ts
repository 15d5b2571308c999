import { join } from 'node:path';
import { isCommitId } from '../../../../../base/common/commit-id';
import { isRecord } from '../../../../../base/common/is-record';
import { removeStaleGitLocks } from '../../../../../base/node/git';
import {
  readFileIfPresent,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../../base/node/private-file';
import { undoIncompleteMerge } from '../../../project-source/main/merged-work/restore-partial-merge';
import { throwHandoffError } from './handoff-error';
import { exclusive } from './handoff-lock';
import { changedFrom } from './source-rules';
import { type HandoffWorkspace, readBranchName, readHeadCommit } from './workspace';

interface PendingCheckout {
  branch: string;
  sha: string;
  /** The previous commit, or null if there was none. */
  prior: string | null;
}

/**
 * Records a checkout operation before it starts. If the operation is interrupted, the changes that it made to files can
 * then be distinguished from the user's changes.
 */
export const writeCheckoutJournal = (path: string, pending: PendingCheckout): Promise<void> =>
  writePrivateFileAtomically(path, JSON.stringify(pending));

export async function readCheckoutJournal(path: string): Promise<PendingCheckout | null> {
  try {
    const text = await readFileIfPresent(path);
    if (text === null) return null;
    const journal: unknown = JSON.parse(text);
    if (isRecord(journal)) return journal as unknown as PendingCheckout;
  } catch {}
  return throwHandoffError(
    'The interrupted managed checkout needs recovery; local files are retained.',
  );
}

export const getPendingCheckoutFilePath = async ({ read }: HandoffWorkspace): Promise<string> =>
  join(await read('rev-parse', '--absolute-git-dir'), 'vostrel-pending-checkout.json');

/** Completes a checkout whose files are already in place, by updating the index and the branch. */
export async function updateIndexAndSwitchToBranch(
  { git }: HandoffWorkspace,
  { branch, sha }: Pick<PendingCheckout, 'branch' | 'sha'>,
  pendingCheckoutFile: string,
): Promise<void> {
  await git(['read-tree', sha]);
  await git(['update-ref', `refs/heads/${branch}`, sha]);
  await git(['symbolic-ref', 'HEAD', `refs/heads/${branch}`]);
  await removeFileIfPresent(pendingCheckoutFile);
}

/**
 * Completes an interrupted checkout if all its files are in place, and undoes it otherwise. If the user has changed
 * files since then, they are kept, and so is the record of the checkout.
 */
export const recoverInterruptedCheckout = (workspace: HandoffWorkspace): Promise<void> =>
  exclusive(workspace, async () => {
    const journal = await getPendingCheckoutFilePath(workspace);
    const interrupted = await readCheckoutJournal(journal);
    if (!interrupted || !isCommitId(interrupted.sha)) return;
    const { branch, sha, prior } = interrupted;
    const isAt = async (commit: string) => (await changedFrom(workspace, commit)).length === 0;
    const head = await readHeadCommit(workspace);
    if ((await readBranchName(workspace)) === branch && (head || null) === prior) {
      await removeStaleGitLocks(workspace.root);
      if (await isAt(sha)) return updateIndexAndSwitchToBranch(workspace, interrupted, journal);
      if (head && !(await isAt(head))) await undoIncompleteMerge(workspace.root, sha, '');
    }
    if (head && (await isAt(head))) await removeFileIfPresent(journal);
  });
