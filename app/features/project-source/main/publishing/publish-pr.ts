import type { GitPublishState } from '../../contract/publish-state';
import type { GitRunner } from './legacy-hooks';
import type { PullRequestText } from './pull-request-text';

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
  const ref = `refs/heads/${branch}`;
  /** The commit that is checked out, proposed and sent; null when these are not one and the same. */
  const readHead = async (): Promise<string | null> => {
    const [state, listed] = await Promise.all([
      readCheckout(),
      git(['ls-remote', '--heads', remote, ref]),
    ]);
    const head = state.localHeadSha;
    const isSent = head !== null && listed.trim().split(/\s+/).join(' ') === `${head} ${ref}`;
    return isSent && !state.hasChanges && state.branch === branch ? head : null;
  };

  const head = await readHead();
  if (!head) throw new Error('Commit and push this branch before opening the PR.');
  const write = await prepareWrite(await draft(), head);
  if ((await readHead()) !== head) {
    throw new Error('The branch moved while PR text was drafted. Refresh Git state and try again.');
  }
  return write();
}
