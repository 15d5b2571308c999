import { mergeTrees, squashMerge } from '../../../../base/node/git';
import type { Caller, CloudContext } from '../../service-module';
import type { AccountStore } from '../../sign-in/accounts';
import type { RepositoryStore } from '../repositories';
import { getBranchRef, type PullRequestRefs, type ProposedCommits } from './pull-request-refs';
import type { CurrentPullRequest } from './pull-request-reader';
import { CommitCache } from './commit-cache';
import type { PullRequest, PullRequestStore } from './pull-request-store';
import { getLoginName, getNameAndEmail } from './records';
import { createBaseMovedError, createConflictError, createHeadMovedError } from './pull-request-errors';

const FILES_NAMED = 5;
/** A comment for programs: pages don't show it, but the history would. */
const UNSEEN_END = /<!--[^<>]*-->$/;

export interface PullRequestMergerOptions {
  context: Pick<CloudContext, 'projectRole'>;
  accounts: AccountStore;
  repositories: RepositoryStore;
  store: PullRequestStore;
  keeper: Pick<PullRequestRefs, 'references' | 'of'>;
}

export function createPullRequestMerger({ context, accounts, repositories, store, keeper }: PullRequestMergerOptions) {
  /** By pull request and person, the base that he was told a merge would follow. */
  const promisedBases = new Map<string, string>();
  const triedMerges = new CommitCache<boolean>();
  const promiseTo = ({ userId }: Caller, { pullRequest }: CurrentPullRequest) =>
    `${pullRequest.project_id}/${pullRequest.number}/${userId}`;

  function identityOf(accountId: string): NodeJS.ProcessEnv {
    const { name, email } = getNameAndEmail(accounts, accountId);
    return {
      GIT_AUTHOR_NAME: name,
      GIT_AUTHOR_EMAIL: email ?? undefined,
      GIT_COMMITTER_NAME: name,
      GIT_COMMITTER_EMAIL: email ?? undefined,
    };
  }

  /** Of a branch that goes on after a squash only what is new since. */
  function findKnown({ pullRequest: { project_id, head, base }, references }: CurrentPullRequest) {
    const isOfBranch = (one: PullRequest) => one.head === head && one.base === base;
    const merged = store.all(project_id).find((one) => one.state === 'merged' && isOfBranch(one));
    return merged ? keeper.of(merged, references).head : null;
  }

  async function isMergeable(found: CurrentPullRequest): Promise<boolean> {
    const { project_id, state } = found.pullRequest;
    if (state !== 'open') return false;
    const { base, head } = found.commits;
    const known = findKnown(found);
    return triedMerges.getOrFind(project_id, [base, head, known], async () => {
      const merged = await mergeTrees(repositories.forMerge(project_id), { base, head, known });
      return 'tree' in merged;
    });
  }

  /** Takes the base branch to its next commit, if both branches still stand where they stood. */
  async function moveBase(
    { project_id, ...branches }: PullRequest,
    { head, base }: ProposedCommits,
    commit: string,
  ): Promise<void> {
    const headBranch = getBranchRef(branches.head);
    const baseBranch = getBranchRef(branches.base);
    const input = `start\nverify ${headBranch} ${head}\nupdate ${baseBranch} ${commit} ${base}\nprepare\ncommit\n`;
    try {
      await repositories.git(project_id, ['update-ref', '--stdin'], { input });
    } catch (error) {
      const references = await keeper.references(project_id);
      const reached = references.get(baseBranch);
      // Git may only have been too slow to say that it is done.
      if (reached === commit) return;
      if (references.get(headBranch) !== head) throw createHeadMovedError();
      throw reached === base ? error : createBaseMovedError(branches.base);
    }
  }

  return {
    isMergeable,

    async policy(caller: Caller, found: CurrentPullRequest) {
      const { pullRequest, commits } = found;
      promisedBases.set(promiseTo(caller, found), commits.base);
      const isOwner = context.projectRole(caller.userId, pullRequest.project_id) === 'owner';
      return {
        policy_verified: true,
        squash_allowed: true,
        can_merge: isOwner && (await isMergeable(found)),
        head_sha: commits.head,
        base: pullRequest.base,
        base_sha: commits.base,
        expected_actor: getLoginName(caller.userId),
      };
    },

    async merge(caller: Caller, found: CurrentPullRequest, expectedHead: string): Promise<void> {
      const { pullRequest, references } = found;
      const { project_id, number } = pullRequest;
      if (pullRequest.state !== 'open') {
        throw createConflictError('not_open', 'This pull request is not open any more.');
      }
      const head = references.get(getBranchRef(pullRequest.head));
      const base = references.get(getBranchRef(pullRequest.base));
      if (!head || !base || head !== expectedHead) throw createHeadMovedError();
      const promise = promiseTo(caller, found);
      const promisedBase = promisedBases.get(promise);
      promisedBases.delete(promise);
      if (promisedBase && promisedBase !== base) throw createBaseMovedError(pullRequest.base);

      const repository = repositories.forMerge(project_id, identityOf(caller.userId));
      const body = pullRequest.body.trimEnd().replace(UNSEEN_END, '');
      const message = `${pullRequest.title} (#${number})\n\n${body}`.trim();
      const merged = await squashMerge(repository, {
        base,
        head,
        message,
        known: findKnown(found),
      });
      if ('conflicts' in merged) {
        const files = merged.conflicts.slice(0, FILES_NAMED).join(', ');
        throw createConflictError(
          'merge_conflict',
          `Both branches changed the same places, in ${files}. Merge "${pullRequest.base}" into "${pullRequest.head}" first.`,
        );
      }

      // From this note on, the branch itself says whether the merge counts.
      const { commit } = merged;
      store.change(pullRequest, { merge_commit: commit, merged_by: caller.userId });
      await moveBase(pullRequest, { head, base }, commit);
    },

    /** The proof that a merge did what was asked for, and nothing else. */
    async result(caller: Caller, { pullRequest, commits }: CurrentPullRequest) {
      const { project_id, state, merge_commit, merged_by } = pullRequest;
      if (state !== 'merged' || !merge_commit || !merged_by) {
        throw createConflictError('not_merged', 'This pull request was not merged here.');
      }
      const parents = await repositories.git(project_id, ['rev-parse', `${merge_commit}^@`]);
      return {
        head_sha: commits.head,
        merge_commit_sha: merge_commit,
        merged_by: getLoginName(merged_by),
        expected_actor: getLoginName(caller.userId),
        parents: parents.split('\n').filter(Boolean),
      };
    },
  };
}
