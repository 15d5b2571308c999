import { mkdir } from 'node:fs/promises';
import { couldCommittedFileContainSecrets } from '../../../../../base/common/sensitive-project-path';
import { hasGitEntry } from '../../../../../base/node/git';
import { removeFileIfPresent } from '../../../../../base/node/private-file';
import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import {
  assertClean,
  assertRepository,
  assertSupportedAttributes,
  SUBMODULE_ENTRY_PREFIX,
} from './checkout-checks';
import { fetchRevision } from './fetch-revision';
import { throwHandoffError } from './handoff-error';
import { exclusive } from './handoff-lock';
import { getPendingCheckoutFilePath, writeCheckoutJournal } from './interrupted-checkout';
import { validateRevision } from './revision';
import { type HandoffWorkspace, readBranchName, readHeadCommit } from './workspace';

/** Throws if a commit contains secrets, submodules or files with git filters. */
async function assertIncoming(workspace: HandoffWorkspace, commit: string): Promise<void> {
  const entries = await workspace.list('ls-tree', '-r', '-z', commit);
  const paths = entries.map((entry) => entry.slice(entry.indexOf('\t') + 1));
  if (
    entries.some((entry) => entry.startsWith(SUBMODULE_ENTRY_PREFIX)) ||
    paths.some(couldCommittedFileContainSecrets)
  ) {
    throwHandoffError(
      'The GitHub commit contains a project secret path or unsupported submodule. No checkout was performed.',
    );
  }
  await assertSupportedAttributes(workspace, paths, commit);
}

/**
 * Checks out the branch and commit of the revision. Throws if local changes or newer commits would be lost. With
 * `initialize`, creates the branch if necessary.
 */
async function updateToRevision(
  workspace: HandoffWorkspace,
  revision: HandoffRevision,
  initialize: boolean,
): Promise<void> {
  const { git } = workspace;
  const { branch, sha } = revision;
  await assertRepository(workspace);
  await assertClean(workspace);
  if ((await readHeadCommit(workspace)) === sha && (await readBranchName(workspace)) === branch)
    return;

  const movedOn =
    'The GitHub branch changed after saving. Retry the handoff to use its current commit.';
  await fetchRevision(workspace, revision, movedOn);
  await assertIncoming(workspace, sha);
  if ((await readBranchName(workspace)) !== branch) {
    if (!initialize) {
      throwHandoffError('The destination branch changed. Reconcile it before moving this chat.');
    }
    await git(['switch', '--quiet', '--no-overwrite-ignore', '-c', branch, sha]);
  }
  // Records the merge, so that it can be completed or undone later if it is interrupted.
  const journal = await getPendingCheckoutFilePath(workspace);
  await writeCheckoutJournal(journal, {
    branch,
    sha,
    prior: (await readHeadCommit(workspace)) || null,
  });
  await git(['merge', '--quiet', '--ff-only', '--no-edit', '--no-overwrite-ignore', sha]);
  await removeFileIfPresent(journal);
  // The merge also succeeds if the branch is already ahead of this commit, so check that HEAD is now this commit.
  if ((await readHeadCommit(workspace)) !== sha) {
    throwHandoffError('The destination has newer commits. Reconcile them before moving.');
  }
  await assertClean(workspace);
}

/**
 * Fast-forwards a checkout to the commit that the cloud has saved. With `initialize`, first creates the repository if
 * the folder has none.
 */
export async function checkoutFromGitHub(
  workspace: HandoffWorkspace,
  revision: HandoffRevision,
  { initialize = false } = {},
): Promise<void> {
  const { root, git, host } = workspace;
  validateRevision(revision);
  if (revision.repository !== host.repository) {
    throwHandoffError('GitHub repository does not match this handoff.');
  }
  await mkdir(root, { recursive: true });
  if (initialize && !hasGitEntry(root)) {
    await git(['init', '--quiet', '--template=', `--initial-branch=${revision.branch}`]);
    await git(['remote', 'add', 'origin', host.url]);
  }
  await exclusive(workspace, async () => {
    await updateToRevision(workspace, revision, initialize);
    if (!initialize) return;
    const { base_branch, author_name, author_email } = revision;
    await git(['config', '--local', 'user.name', author_name]);
    await git(['config', '--local', 'user.email', author_email]);
    if (base_branch) await git(['config', '--local', 'vostrel.baseBranch', base_branch]);
  });
}
