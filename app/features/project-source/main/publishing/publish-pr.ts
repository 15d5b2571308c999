import type { GitPublishState } from '../../contract/publish-state';
import type { GitRunner } from './legacy-hooks';
import type { PullRequestText } from './pull-request-text';
import { readRemoteHead } from './remote-head';

/** How it begins that a pull request would propose nothing. */
export const NOTHING_TO_PROPOSE = 'No branch changes found';
export const COMMIT_FIRST = 'Commit and push this branch before opening the PR.';
export const BRANCH_MOVED =
  'The branch moved while PR text was drafted. Refresh Git state and try again.';

interface PublishPullRequest<Result> {
  branch: string;
  /** Where the branch has to be already; absent: "origin". */
  remote?: string;
  /** The commit that the branch was just seen to have there. */
  sent: string;
  git: GitRunner;
  readCheckout: () => Promise<GitPublishState>;
  draft: () => Promise<PullRequestText>;
  /** Looks at what is there, and answers the step that writes. */
  prepareWrite: (text: PullRequestText, head: string) => Promise<() => Promise<Result>>;
}

/** Drafts the text, and writes only if the branch is still what the text speaks of. */
export async function publishPrWithDraft<Result>({
  branch,
  remote = 'origin',
  sent,
  git,
  readCheckout,
  draft,
  prepareWrite,
}: PublishPullRequest<Result>): Promise<Result> {
  /** The commit that is checked out, proposed and sent; null when these are not one and the same. */
  const readHead = async (remoteHead: string | Promise<string>): Promise<string | null> => {
    const [state, there] = await Promise.all([readCheckout(), remoteHead]);
    const head = state.localHeadSha;
    return head === there && !state.hasChanges && state.branch === branch ? head : null;
  };

  const head = await readHead(sent);
  if (!head) throw new Error(COMMIT_FIRST);
  const text = await draft();
  const [write, now] = await Promise.all([
    prepareWrite(text, head),
    readHead(readRemoteHead(git, remote, branch)),
  ]);
  if (now !== head) throw new Error(BRANCH_MOVED);
  return write();
}
