/*
 * Opens a pull request once several checks have passed. The refs are read once, so both branches
 * are looked up in the same snapshot. Duplicates are refused next, then a head with nothing new,
 * and only then are the commits and the row stored under the next number. Refusals come before the
 * first write, so a refused request leaves no new pull request behind.
 */
import { succeeds } from '../../../../base/common/succeeds';
import type { Caller } from '../../area';
import type { Repositories } from '../repositories';
import { branchOf, type CommitKeeper, type References } from './commit-keeper';
import type { FollowedPullRequests } from './followed-pull-requests';
import type { PullRequestStore } from './pull-request-store';
import { unprocessable } from './refusals';
import type { RequestOf } from './requests';

interface ProposingOptions {
  repositories: Pick<Repositories, 'git'>;
  store: PullRequestStore;
  keeper: CommitKeeper;
  followed: FollowedPullRequests;
}

export function createProposing({ repositories, store, keeper, followed }: ProposingOptions) {
  const isBranchName = (projectId: string, name: string) =>
    succeeds(repositories.git(projectId, ['check-ref-format', branchOf(name)]));

  /** Returns the commit of a branch, or throws an error if the branch was not pushed. */
  async function readPushedCommit(
    projectId: string,
    name: string,
    references: References,
  ): Promise<string> {
    const commit = references.get(branchOf(name));
    // Refuses names that git would treat as an option.
    const isOption = name.startsWith('-');
    if (commit && !isOption) return commit;
    // Reached only when the lookup failed or the name looks like an option, so a normal request
    // needs no extra git call. `nowhere` is well formed and gives branch_not_found, but `a..b`
    // gives invalid_branch.
    if (isOption || !(await isBranchName(projectId, name))) {
      throw unprocessable('invalid_branch', 'This is no name of a branch.');
    }
    throw unprocessable('branch_not_found', `Vostrel Git has no branch "${name}". Push it first.`);
  }

  /** Creates a pull request, and returns its number. */
  return async function propose(
    { userId }: Caller,
    projectId: string,
    { head, base, title, body }: RequestOf<'create'>,
  ): Promise<number> {
    const references = await keeper.references(projectId);
    const commits = {
      head: await readPushedCommit(projectId, head, references),
      base: await readPushedCommit(projectId, base, references),
    };
    const [open] = await followed.list(projectId, { state: 'open', head, base });
    if (open) {
      const { number } = open.pullRequest;
      throw unprocessable('already_open', `Pull request #${number} proposes this already.`);
    }
    if (await keeper.has(projectId, commits.head, commits.base)) {
      throw unprocessable('nothing_to_merge', `"${base}" has everything of "${head}" already.`);
    }
    const number = store.nextNumber(projectId);
    // The commits are kept before the row exists. If this fails, no row refers to missing commits,
    // and the number isn't used up, because it follows from the highest stored row.
    await keeper.keep({ project_id: projectId, number }, commits);
    store.add({ project_id: projectId, number, author_id: userId, head, base, title, body });
    return number;
  };
}
