/*
 * Moves a checkout forward to a commit on Vostrel Git in steps that can be resumed. While holding
 * the repository's lock, it settles any interrupted attempt, checks for local changes, fetches and
 * validates the commit, and looks for files in the way. Only then does it write the journal,
 * update the files, and finally move the index, the branch and HEAD. Because HEAD moves last, a
 * later attempt can compare the files with both the old and the new commit to see how far this one
 * got.
 */
import { lstat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isCommitId } from '../../../../../base/common/commit-id';
import { removeFileIfPresent } from '../../../../../base/node/private-file';
import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import { fetchRevision } from './fetch-revision';
import { throwHandoffError } from './handoff-error';
import { exclusive } from './handoff-lock';
import {
  getPendingCheckoutFilePath,
  readCheckoutJournal,
  updateIndexAndSwitchToBranch,
  writeCheckoutJournal,
} from './interrupted-checkout';
import { assertPathStaysInsideRoot, validateReceivedCommitAndListPaths } from './managed-tree';
import { validateRevision } from './revision';
import { changedFrom, getCheckoutChecksForGitHost } from './source-rules';
import { type HandoffWorkspace, readBranchName, readHeadCommit } from './workspace';

/**
 * Switches to the branch, creating it at the current commit if it doesn't exist yet. Git refuses
 * the switch if it would overwrite ignored files.
 */
async function switchTo(
  { git, succeeds }: HandoffWorkspace,
  branch: string,
  initialize: boolean,
): Promise<void> {
  if (!initialize) {
    throwHandoffError('The destination branch changed. Reconcile it before returning.');
  }
  const isThere = await succeeds('show-ref', '--verify', '--quiet', `refs/heads/${branch}`);
  await git(['switch', '--quiet', '--no-overwrite-ignore', ...(isThere ? [] : ['-c']), branch]);
}

/** Throws if one of the user's own files is in the way of a new file or its folders. */
async function assertNoObstacle(
  { root, list }: HandoffWorkspace,
  incoming: ReadonlySet<string>,
): Promise<void> {
  const tracked = new Set(await list('ls-files', '-z'));
  // For a new `src/a/b.ts` where `src/a` doesn't exist, this checks `src/a` and then `src`. An
  // existing folder `src` is fine, but an untracked file or symbolic link of that name is an
  // obstacle, since lstat doesn't follow links. Reaching `.` means that nothing is in the way.
  const isTaken = async (path: string, isFolder = false): Promise<boolean> => {
    if (path === '.' || tracked.has(path)) return false;
    const status = await lstat(join(root, path)).catch(() => null);
    // Even if nothing exists at this path, it can't be created if one of its parents is a file.
    return status ? !(isFolder && status.isDirectory()) : isTaken(dirname(path), true);
  };
  for (const path of incoming) {
    if (await isTaken(path)) {
      throwHandoffError(
        'A local file conflicts with the managed checkpoint. No checkout was performed.',
      );
    }
  }
  // The user may have replaced a tracked file or folder with a symbolic link, which must not be overwritten.
  for (const path of tracked) await assertPathStaysInsideRoot(root, path);
}

/**
 * Must run under the repository's lock, because it reads and writes the journal, the index and
 * HEAD in separate steps.
 */
async function updateToRevision(
  workspace: HandoffWorkspace,
  revision: HandoffRevision,
  initialize: boolean,
): Promise<void> {
  const { git } = workspace;
  const { branch, sha } = revision;
  validateRevision(revision);
  if (revision.repository !== workspace.host.repository)
    throwHandoffError('Invalid managed revision.');
  if (revision.base_branch && (await readBranchName(workspace)) !== branch) {
    await switchTo(workspace, branch, initialize);
  }
  const journal = await getPendingCheckoutFilePath(workspace);

  let prior = (await readHeadCommit(workspace)) || null;
  const interrupted = await readCheckoutJournal(journal);
  if (interrupted) {
    const { prior: before } = interrupted;
    const isThis = interrupted.branch === branch && interrupted.sha === sha;
    if (!isThis || !(before === null || isCommitId(before))) {
      throwHandoffError(
        'A different managed checkout was interrupted. Complete its recovery before continuing.',
      );
    }
    // The shortcut below puts the branch on this commit without reaching the validation further
    // down, so the commit is validated here too.
    await validateReceivedCommitAndListPaths(workspace, sha);
    // The files already match the commit, so only the index, the branch and the journal are left
    // to deal with.
    if (prior === sha || (await changedFrom(workspace, sha)).length === 0) {
      return updateIndexAndSwitchToBranch(workspace, revision, journal);
    }
    // Starting over is allowed only if HEAD and the files are still as they were before the
    // interrupted attempt. Any other difference could be the user's work.
    if (prior !== before || (before && (await changedFrom(workspace, before)).length > 0)) {
      throwHandoffError(
        'Local files changed during an interrupted managed checkout. Reconcile them before retrying; no further files were overwritten.',
      );
    }
    await removeFileIfPresent(journal);
    prior = before;
  }
  if (prior) {
    await getCheckoutChecksForGitHost(workspace).assertClean(workspace);
    if (prior === sha) return;
  }
  await fetchRevision(workspace, revision, 'The managed branch moved; retry the handoff.');
  await assertNoObstacle(workspace, await validateReceivedCommitAndListPaths(workspace, sha));
  // Allows only a fast-forward: the command exits with a failure status if the current commit
  // isn't an ancestor of the new one.
  if (prior) await git(['merge-base', '--is-ancestor', prior, sha]);
  // Without a commit, the empty tree serves as the base, so that every file of the new commit
  // counts as added.
  const base = prior ?? (await git(['hash-object', '-t', 'tree', '-w', '--stdin'], { input: '' }));
  // Must be written before the first file changes, or an interruption would leave changes that
  // nothing explains.
  await writeCheckoutJournal(journal, { branch, sha, prior });
  await git(['read-tree', '-m', '-u', base.trim(), sha]);
  await updateIndexAndSwitchToBranch(workspace, revision, journal);
}

/**
 * Fetches the commit that the cloud has saved on Vostrel Git, and updates the checkout to it. If the update is
 * interrupted, the next attempt completes or repeats it. Local changes are never overwritten.
 */
export const checkoutFromVostrelGit = (
  workspace: HandoffWorkspace,
  revision: HandoffRevision,
  { initialize = false } = {},
): Promise<void> =>
  exclusive(workspace, async () => {
    await updateToRevision(workspace, revision, initialize);
    const { base_branch } = revision;
    if (initialize && base_branch) {
      await workspace.git(['config', '--local', 'vostrel.baseBranch', base_branch]);
    }
  });
