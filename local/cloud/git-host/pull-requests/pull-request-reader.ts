/*
 * Combines stored pull requests with the refs of their repository. Before an open one is returned,
 * its branches are compared with the latest pushes, and a resulting change of state is written to
 * the store. So reading can write, and the returned state can differ from the row that was first
 * loaded. One snapshot of the refs serves a whole call.
 */
import { GitUnanswered } from '../../../../base/node/git';
import { isDiskFullError } from '../../error-response';
import { CloudError } from '../../service-module';
import type { ProposedCommits, PullRequestRefStore, References } from './pull-request-refs';
import type { PullRequest, PullRequestStore } from './pull-request-store';

/** A pull request with its current state and commits. */
export interface CurrentPullRequest {
  pullRequest: PullRequest;
  commits: ProposedCommits;
  references: References;
}

export interface PullRequestFilter {
  /** "ended" means closed or merged. */
  state: PullRequest['state'] | 'all' | 'ended';
  head?: string;
  base?: string;
}

const matchesState = (wanted: PullRequestFilter['state'], state: PullRequest['state']) =>
  wanted === 'all' || wanted === state || (wanted === 'ended' && state !== 'open');

/** Reads pull requests. First updates those whose state has changed through pushes. */
export function createPullRequestReader(store: PullRequestStore, refs: PullRequestRefStore) {
  async function updateAfterPushes(
    stored: PullRequest,
    references: References,
  ): Promise<PullRequest> {
    // Closed and merged pull requests are final here: they count as `open` in this switch only to
    // be returned unchanged, without asking git.
    const course = stored.state === 'open' ? await refs.follow(stored, references) : 'open';
    switch (course) {
      case 'open':
        return stored;
      case 'closed':
        return store.change(stored, { state: 'closed' });
      case 'merged':
        return store.change(stored, { state: 'merged', merged_at: store.time() });
      case 'reached': {
        // The commits came in by a push, so nobody is recorded as the merger, and a merge commit
        // left by an earlier attempt is cleared.
        const merge = { merge_commit: null, merged_by: null, merged_at: store.time() };
        return store.change(stored, { state: 'merged', ...merge });
      }
    }
  }

  async function follow(stored: PullRequest, references: References): Promise<CurrentPullRequest> {
    const pullRequest = await updateAfterPushes(stored, references);
    // Must come after the update, because `refs.follow` can write newer commits into the same
    // `references` map.
    return { pullRequest, references, commits: refs.of(pullRequest, references) };
  }

  /** Returns the project's pull requests that match a filter, newest first. */
  async function list(
    projectId: string,
    { state, head, base }: PullRequestFilter,
  ): Promise<CurrentPullRequest[]> {
    // The branches never change, so they are filtered before git is asked. The state is filtered
    // at the end, because following can turn an open pull request into a merged one.
    const stored = store
      .all(projectId)
      .filter((entry) => (!head || entry.head === head) && (!base || entry.base === base));
    if (stored.length === 0) return [];
    const references = await refs.references(projectId);
    const pullRequests: CurrentPullRequest[] = [];
    for (const entry of stored) {
      try {
        pullRequests.push(await follow(entry, references));
      } catch (error) {
        // These errors aren't about one pull request, so they fail the whole list instead of
        // making entries vanish silently. With other errors, only the affected entry is logged and
        // left out.
        if (error instanceof GitUnanswered || isDiskFullError(error)) throw error;
        console.error(`[git-host] pull request ${entry.number} of ${projectId}:`, error);
      }
    }
    return pullRequests.filter(({ pullRequest }) => matchesState(state, pullRequest.state));
  }

  return {
    list,

    async read(projectId: string, number: number): Promise<CurrentPullRequest> {
      const stored = store.read(projectId, number);
      if (!stored) throw new CloudError(404, 'pull_request_not_found', 'Pull request not found.');
      return follow(stored, await refs.references(projectId));
    },
  };
}

export type PullRequestReader = ReturnType<typeof createPullRequestReader>;
