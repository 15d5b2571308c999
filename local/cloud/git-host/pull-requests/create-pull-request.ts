/*
 * Creates a pull request between two pushed branches. It resolves both names to commits, refuses a
 * duplicate or a head that adds nothing, and then stores the result. The checks run before
 * anything is written, so a refused request leaves no record behind.
 */
import { succeeds } from '../../../../base/common/succeeds';
import type { Caller } from '../../service-module';
import type { RepositoryStore } from '../repositories';
import { createInvalidRequestError } from './pull-request-errors';
import type { PullRequestReader } from './pull-request-reader';
import { getBranchRef, type PullRequestRefStore, type References } from './pull-request-refs';
import type { PullRequestStore } from './pull-request-store';
import type { PullRequestRequest } from './request-schema';

interface PullRequestCreatorOptions {
  repositories: Pick<RepositoryStore, 'git'>;
  store: PullRequestStore;
  refs: PullRequestRefStore;
  reader: PullRequestReader;
}

export function createPullRequestCreator({
  repositories,
  store,
  refs,
  reader,
}: PullRequestCreatorOptions) {
  const isBranchName = (projectId: string, name: string) =>
    succeeds(repositories.git(projectId, ['check-ref-format', getBranchRef(name)]));

  /** Returns the commit of a branch, or throws an error if the branch was not pushed. */
  async function readPushedCommit(
    projectId: string,
    name: string,
    references: References,
  ): Promise<string> {
    const commit = references.get(getBranchRef(name));
    // Refuses names that git would treat as an option.
    const isOption = name.startsWith('-');
    // A name such as "-x" is refused even if a branch with that name exists. Git is asked about
    // the name only if no commit was found, to tell an invalid name from a branch that was not
    // pushed.
    if (commit && !isOption) return commit;
    if (isOption || !(await isBranchName(projectId, name))) {
      throw createInvalidRequestError('invalid_branch', 'This is not a valid branch name.');
    }
    throw createInvalidRequestError(
      'branch_not_found',
      `The git server Vostrel Git has no branch "${name}". Push it first.`,
    );
  }

  /** Creates a pull request, and returns its number. */
  return async function createPullRequest(
    { userId }: Caller,
    projectId: string,
    { head, base, title, body }: PullRequestRequest<'create'>,
  ): Promise<number> {
    const references = await refs.references(projectId);
    // Both commits come from the same set of references, so a push in between can't mix an older
    // head with a newer base.
    const commits = {
      head: await readPushedCommit(projectId, head, references),
      base: await readPushedCommit(projectId, base, references),
    };
    // Only an open pull request with the same head and base counts as a duplicate. After it is
    // closed or merged, the same branches can be proposed again.
    const [open] = await reader.list(projectId, { state: 'open', head, base });
    if (open) {
      const { number } = open.pullRequest;
      throw createInvalidRequestError(
        'already_open',
        `Pull request #${number} is already open for these branches.`,
      );
    }
    if (await refs.has(projectId, commits.head, commits.base)) {
      throw createInvalidRequestError(
        'nothing_to_merge',
        `"${base}" already contains all commits of "${head}".`,
      );
    }
    const number = store.nextNumber(projectId);
    // The commits are kept before the record is added. If this step fails, no pull request exists
    // that refers to commits that were not kept.
    await refs.keep({ project_id: projectId, number }, commits);
    store.add({ project_id: projectId, number, author_id: userId, head, base, title, body });
    return number;
  };
}
