import type { GitPublishState } from '../../contract/publish-state';
import type { GitRunner } from './legacy-hooks';
import type { PullRequestText } from './pull-request-text';
import { readRemoteHead } from './remote-head';

/** The beginning of the error for a pull request that would contain no changes. */
export const NOTHING_TO_PROPOSE = 'No branch changes found';
export const COMMIT_FIRST = 'Commit and push this branch before opening the PR.';
export const BRANCH_MOVED =
  'The branch moved while PR text was drafted. Refresh Git state and try again.';

interface PublishPullRequest<Result> {
  branch: string;
  remote?: string;
  /** The commit of the branch on the remote. */
  pushedCommit: string;
  git: GitRunner;
  readCheckout: () => Promise<GitPublishState>;
  /** Whether the checkout may have uncommitted changes, which the pull request then doesn't contain. */
  allowsUncommittedChanges?: boolean;
  draft: () => Promise<PullRequestText>;
  /** Decides whether to create or update the pull request, and returns a function that writes it. */
  prepareWrite: (text: PullRequestText, head: string) => Promise<() => Promise<Result>>;
}

/**
 * Drafts the text of a pull request, and publishes the pull request with it. Stops if the branch has changed in the
 * meantime.
 */
export async function publishPrWithDraft<Result>({
  branch,
  remote = 'origin',
  pushedCommit,
  git,
  readCheckout,
  allowsUncommittedChanges = false,
  draft,
  prepareWrite,
}: PublishPullRequest<Result>): Promise<Result> {
  /** Returns the checked-out commit if it was pushed and there are no unexpected changes, otherwise null. */
  const readPushedHead = async (remoteHead: string | Promise<string>): Promise<string | null> => {
    const [state, remoteCommit] = await Promise.all([readCheckout(), remoteHead]);
    const isPushed = state.branch === branch && state.localHeadSha === remoteCommit;
    const isComplete = allowsUncommittedChanges || !state.hasChanges;
    return isPushed && isComplete ? state.localHeadSha : null;
  };

  const head = await readPushedHead(pushedCommit);
  if (!head) throw new Error(COMMIT_FIRST);
  const draftedText = await draft();
  // Prepare the pull request while the pushed commit is checked again, to save time. Nothing is changed until `write`
  // is called.
  const [write, currentHead] = await Promise.all([
    prepareWrite(draftedText, head),
    readPushedHead(readRemoteHead(git, remote, branch)),
  ]);
  if (currentHead !== head) throw new Error(BRANCH_MOVED);
  return write();
}
