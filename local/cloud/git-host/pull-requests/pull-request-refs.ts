import type { RepositoryStore } from '../repositories';
import type { PullRequest } from './pull-request-store';

/** Branches and other names of a repository, with their commits. */
export type References = Map<string, string>;

export const getBranchRef = (name: string) => `refs/heads/${name}`;
type Numbered = Pick<PullRequest, 'project_id' | 'number'>;

const headOf = ({ number }: Numbered) => `refs/pull/${number}/head`;
const baseOf = ({ number }: Numbered) => `refs/pull/${number}/base`;

/** The commits that a pull request had when it was last looked at, however its branches went on. */
export interface ProposedCommits {
  head: string;
  base: string;
}

/** "reached" for one whose commits came into the base without a merge of this host. */
export type PushOutcome = 'open' | 'merged' | 'reached' | 'closed';

/** The repository's side of pull requests. It keeps their commits also when the branch is deleted. */
export function createPullRequestRefs({ git }: Pick<RepositoryStore, 'git'>) {
  /** For each pull request the commits at which it was found open, since nothing changes without them. */
  const seen = new Map<string, string>();

  async function references(projectId: string): Promise<References> {
    const listed = await git(
      projectId,
      ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/pull'],
      { maxOutputBytes: 64 * 1024 * 1024 },
    );
    const lines = listed.split('\n').filter(Boolean);
    return new Map(
      lines.map((line) => [line.slice(line.indexOf(' ') + 1), line.split(' ', 1)[0] ?? '']),
    );
  }

  /** Whether a branch at the second commit has everything of the first. */
  const has = async (projectId: string, commit: string, branchCommit: string) =>
    (await git(projectId, ['rev-list', '--max-count=1', commit, `^${branchCommit}`])) === '';

  /** A merge that was broken off leaves its commit to nobody, and git takes that away after a while. */
  async function isThere(projectId: string, commit: string): Promise<boolean> {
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
      const [head, base] = [known.get(headOf(pullRequest)), known.get(baseOf(pullRequest))];
      if (!head || !base) throw new Error('The commits of a pull request are gone.');
      return { head, base };
    },

    /**
     * What has become of an open pull request by pushes. Its commits may have reached the base by another
     * way; a branch that was only put back to the base has not.
     */
    async follow(pullRequest: PullRequest, known: References): Promise<PushOutcome> {
      const { project_id, number, merge_commit } = pullRequest;
      const head = known.get(getBranchRef(pullRequest.head));
      const base = known.get(getBranchRef(pullRequest.base));
      const kept = known.get(headOf(pullRequest)) ?? head;
      if (!base || !kept) return 'closed';
      const state = [head, base, kept].join();
      const key = `${project_id}/${number}`;
      if (seen.get(key) === state) return 'open';

      const isMerged =
        merge_commit &&
        (await isThere(project_id, merge_commit)) &&
        (await has(project_id, merge_commit, base));
      if (isMerged) return 'merged';
      const isReached = await has(project_id, head ?? kept, base);
      if (isReached && (await has(project_id, kept, base))) return 'reached';
      if (!head) return 'closed';
      if (!isReached) {
        await keep(pullRequest, { head, base });
        known.set(headOf(pullRequest), head).set(baseOf(pullRequest), base);
      }
      seen.set(key, [head, base, isReached ? kept : head].join());
      return 'open';
    },
  };
}

export type PullRequestRefs = ReturnType<typeof createPullRequestRefs>;
