import type { GitPublishState } from '../../contract/publish-state';
import type { GitRunner } from './legacy-hooks';
import type { PullRequestText } from './pull-request-text';
import { readRemoteHead } from './remote-head';

interface PublishPullRequest<Result> {
  branch: string;
  /** Where the branch has to be already; absent: "origin". */
  remote?: string;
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
  git,
  readCheckout,
  draft,
  prepareWrite,
}: PublishPullRequest<Result>): Promise<Result> {
  /** The commit that is checked out, proposed and sent; null when these are not one and the same. */
  const readHead = async (): Promise<string | null> => {
    const [state, sent] = await Promise.all([readCheckout(), readRemoteHead(git, remote, branch)]);
    const head = state.localHeadSha;
    return head === sent && !state.hasChanges && state.branch === branch ? head : null;
  };

  const head = await readHead();
  if (!head) throw new Error('Commit and push this branch before opening the PR.');
  const write = await prepareWrite(await draft(), head);
  if ((await readHead()) !== head) {
    throw new Error('The branch moved while PR text was drafted. Refresh Git state and try again.');
  }
  return write();
}
