import { GitUnanswered } from '../../../../base/node/git';
import { CloudError } from '../../area';
import { isDiskFull } from '../../failure-answer';
import type { CommitKeeper, ProposedCommits, References } from './commit-keeper';
import type { PullRequest, PullRequestStore } from './pull-request-store';

/** A pull request with its current state and commits. */
export interface Followed {
  pullRequest: PullRequest;
  commits: ProposedCommits;
  references: References;
}

export interface Wanted {
  /** "ended" means closed or merged. */
  state: PullRequest['state'] | 'all' | 'ended';
  head?: string;
  base?: string;
}

const matchesState = (wanted: Wanted['state'], state: PullRequest['state']) =>
  wanted === 'all' || wanted === state || (wanted === 'ended' && state !== 'open');

/** Reads pull requests. First updates those whose state has changed through pushes. */
export function createFollowedPullRequests(store: PullRequestStore, keeper: CommitKeeper) {
  async function updateAfterPushes(
    stored: PullRequest,
    references: References,
  ): Promise<PullRequest> {
    const course = stored.state === 'open' ? await keeper.follow(stored, references) : 'open';
    switch (course) {
      case 'open':
        return stored;
      case 'closed':
        return store.change(stored, { state: 'closed' });
      case 'merged':
        return store.change(stored, { state: 'merged', merged_at: store.time() });
      case 'reached': {
        // A merge was started here, but the commits reached the base branch in another way, so this merge is discarded.
        const merge = { merge_commit: null, merged_by: null, merged_at: store.time() };
        return store.change(stored, { state: 'merged', ...merge });
      }
    }
  }

  async function follow(stored: PullRequest, references: References): Promise<Followed> {
    const pullRequest = await updateAfterPushes(stored, references);
    return { pullRequest, references, commits: keeper.of(pullRequest, references) };
  }

  /** Returns pull requests, newest first. */
  async function list(projectId: string, { state, head, base }: Wanted): Promise<Followed[]> {
    const stored = store
      .all(projectId)
      .filter((entry) => (!head || entry.head === head) && (!base || entry.base === base));
    if (stored.length === 0) return [];
    const references = await keeper.references(projectId);
    const found: Followed[] = [];
    for (const entry of stored) {
      try {
        found.push(await follow(entry, references));
      } catch (error) {
        if (error instanceof GitUnanswered || isDiskFull(error)) throw error;
        // A pull request whose commits can't be read must not block the others, or a push.
        console.error(`[git-host] pull request ${entry.number} of ${projectId}:`, error);
      }
    }
    return found.filter(({ pullRequest }) => matchesState(state, pullRequest.state));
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
