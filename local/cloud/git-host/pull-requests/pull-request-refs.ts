import type { RepositoryStore } from '../repositories';
import type { PullRequest } from './pull-request-store';

/** The refs of a repository with their commits. */
export type References = Map<string, string>;

export const getBranchRef = (name: string) => `refs/heads/${name}`;
type Numbered = Pick<PullRequest, 'project_id' | 'number'>;

const headOf = ({ number }: Numbered) => `refs/pull/${number}/head`;
const baseOf = ({ number }: Numbered) => `refs/pull/${number}/base`;

/**
 * The latest commit on each of a pull request's two branches. Git keeps both commits even if the branches are changed
 * or deleted later.
 */
export interface ProposedCommits {
  head: string;
  base: string;
}

/**
 * The state of a pull request after a push. “merged” means that Vostrel Git has merged it, and “reached” means that its
 * commits were pushed directly to the base branch.
 */
export type PushOutcome = 'open' | 'merged' | 'reached' | 'closed';

/** Stores refs to the commits of pull requests, so that git keeps them after their branches were deleted. */
export function createPullRequestRefStore({ git }: Pick<RepositoryStore, 'git'>) {
  /**
   * For each pull request that was open at the last check, the latest commits of its two branches. If both branches
   * still have the same latest commit, the pull request is still open.
   */
  const checkedCommits = new Map<string, string>();

  async function references(projectId: string): Promise<References> {
    const listed = await git(
      projectId,
      ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/pull'],
      { maxOutputBytes: 64 * 1024 * 1024 },
    );
    const commitsByRef: References = new Map();
    for (const line of listed.split('\n').filter(Boolean)) {
      const endOfCommit = line.indexOf(' ');
      commitsByRef.set(line.slice(endOfCommit + 1), line.slice(0, endOfCommit));
    }
    return commitsByRef;
  }

  /** Returns whether the history of `branchCommit` contains `commit`. */
  const has = async (projectId: string, commit: string, branchCommit: string) =>
    (await git(projectId, ['rev-list', '--max-count=1', commit, `^${branchCommit}`])) === '';

  /**
   * Returns whether a commit still exists. Git deletes the commit of an interrupted merge after a while, because it is
   * on no branch.
   */
  async function commitExists(projectId: string, commit: string): Promise<boolean> {
    const ask = ['cat-file', '--batch-check=%(objecttype)'];
    return (await git(projectId, ask, { input: `${commit}\n` })) === 'commit';
  }

  async function keep(pullRequest: Numbered, { head, base }: ProposedCommits): Promise<void> {
    const input = `update ${headOf(pullRequest)} ${head}\nupdate ${baseOf(pullRequest)} ${base}\n`;
    await git(pullRequest.project_id, ['update-ref', '--stdin'], { input });
  }

  return {
    references,
    has,
    keep,

    of(pullRequest: PullRequest, known: References): ProposedCommits {
      const head = known.get(headOf(pullRequest));
      const base = known.get(baseOf(pullRequest));
      if (!head || !base) throw new Error('The commits of a pull request are gone.');
      return { head, base };
    },

    /** Returns whether pushes have merged or closed a pull request, or whether it is still open. */
    async follow(pullRequest: PullRequest, known: References): Promise<PushOutcome> {
      const { project_id, number, merge_commit } = pullRequest;
      const head = known.get(getBranchRef(pullRequest.head));
      const base = known.get(getBranchRef(pullRequest.base));
      const lastKnownHead = known.get(headOf(pullRequest)) ?? head;
      if (!base || !lastKnownHead) return 'closed';
      const state = [head, base, lastKnownHead].join();
      const key = `${project_id}/${number}`;
      if (checkedCommits.get(key) === state) return 'open';

      const isMerged =
        merge_commit &&
        (await commitExists(project_id, merge_commit)) &&
        (await has(project_id, merge_commit, base));
      if (isMerged) return 'merged';
      const isReached = await has(project_id, head ?? lastKnownHead, base);
      if (isReached && (await has(project_id, lastKnownHead, base))) return 'reached';
      if (!head) return 'closed';
      if (!isReached) {
        await keep(pullRequest, { head, base });
        known.set(headOf(pullRequest), head).set(baseOf(pullRequest), base);
      }
      checkedCommits.set(key, [head, base, isReached ? lastKnownHead : head].join());
      return 'open';
    },
  };
}

export type PullRequestRefStore = ReturnType<typeof createPullRequestRefStore>;
