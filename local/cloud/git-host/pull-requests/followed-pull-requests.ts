import { CloudError } from '../../area';
import type { CommitKeeper, ProposedCommits, References } from './commit-keeper';
import type { PullRequest, PullRequestStore } from './pull-request-store';

/** A pull request as it stands now, after all pushes. */
export interface Followed {
  pullRequest: PullRequest;
  commits: ProposedCommits;
  references: References;
}

export interface Wanted {
  /** "ended" for whatever is not open. */
  state: PullRequest['state'] | 'all' | 'ended';
  head?: string;
  base?: string;
}

const isOf = (wanted: Wanted['state'], state: PullRequest['state']) =>
  wanted === 'all' || wanted === state || (wanted === 'ended' && state !== 'open');

/** What is stored of pull requests, in line with what was pushed since. */
export function createFollowedPullRequests(store: PullRequestStore, keeper: CommitKeeper) {
  async function follow(stored: PullRequest, references: References): Promise<Followed> {
    const state = stored.state === 'open' ? await keeper.follow(stored, references) : stored.state;
    const pullRequest =
      state === stored.state
        ? stored
        : store.change(stored, { state, merged_at: state === 'merged' ? store.time() : null });
    return { pullRequest, references, commits: keeper.of(pullRequest, references) };
  }

  /** The newest first. */
  async function list(projectId: string, { state, head, base }: Wanted): Promise<Followed[]> {
    const stored = store
      .all(projectId)
      .filter((entry) => (!head || entry.head === head) && (!base || entry.base === base));
    if (stored.length === 0) return [];
    const references = await keeper.references(projectId);
    const found: Followed[] = [];
    for (const entry of stored) found.push(await follow(entry, references));
    return found.filter(({ pullRequest }) => isOf(state, pullRequest.state));
  }

  return {
    list,

    async read(projectId: string, number: number): Promise<Followed> {
      const stored = store.read(projectId, number);
      if (!stored) throw new CloudError(404, 'pull_request_not_found', 'Pull request not found.');
      return follow(stored, await keeper.references(projectId));
    },
  };
}

export type FollowedPullRequests = ReturnType<typeof createFollowedPullRequests>;
