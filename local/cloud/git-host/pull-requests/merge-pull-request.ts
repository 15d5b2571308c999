import { mergeTrees, squashMerge } from '../../../../base/node/git';
import type { Caller, CloudContext } from '../../service-module';
import type { AccountStore } from '../../sign-in/accounts';
import type { RepositoryStore } from '../repositories';
import { CommitCache } from './commit-cache';
import {
  createBaseBranchChangedError,
  createConflictError,
  createHeadBranchChangedError,
} from './pull-request-errors';
import type { CurrentPullRequest } from './pull-request-reader';
import { getBranchRef, type ProposedCommits, type PullRequestRefStore } from './pull-request-refs';
import type { PullRequest, PullRequestStore } from './pull-request-store';
import { getGitHostLoginName, getNameAndEmail } from './records';

const MAX_NAMED_FILES = 5;
/**
 * Matches an HTML comment that a program has added at the end of a description. Web pages hide it, but the commit
 * message would show it.
 */
const TRAILING_HTML_COMMENT = /<!--[^<>]*-->$/;

export interface PullRequestMergerOptions {
  context: Pick<CloudContext, 'projectRole'>;
  accounts: AccountStore;
  repositories: RepositoryStore;
  store: PullRequestStore;
  refs: Pick<PullRequestRefStore, 'references' | 'of'>;
}

export function createPullRequestMerger({
  context,
  accounts,
  repositories,
  store,
  refs,
}: PullRequestMergerOptions) {
  /** The last base commit that each user has seen. A merge fails if the base branch has changed since then. */
  const shownBases = new Map<string, string>();
  const triedMerges = new CommitCache<boolean>();
  const shownBaseKey = ({ userId }: Caller, { pullRequest }: CurrentPullRequest) =>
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

  /**
   * If an earlier pull request has already merged a part of this branch, returns the last commit that it merged.
   * Otherwise returns null.
   */
  function findMergedHead({ pullRequest, references }: CurrentPullRequest): string | null {
    const { project_id, head, base } = pullRequest;
    const mergedPullRequest = store
      .all(project_id)
      .find((other) => other.state === 'merged' && other.head === head && other.base === base);
    return mergedPullRequest ? refs.of(mergedPullRequest, references).head : null;
  }

  async function isMergeable(found: CurrentPullRequest): Promise<boolean> {
    const { project_id, state } = found.pullRequest;
    if (state !== 'open') return false;
    const { base, head } = found.commits;
    const mergedHead = findMergedHead(found);
    return triedMerges.getOrFind(project_id, [base, head, mergedHead], async () => {
      const merged = await mergeTrees(repositories.forMerge(project_id), {
        base,
        head,
        lastSquashMergedCommit: mergedHead,
      });
      return 'tree' in merged;
    });
  }

  /** Moves the base branch to the merge commit. Fails if one of the two branches has changed in the meantime. */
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
      const references = await refs.references(project_id);
      const reached = references.get(baseBranch);
      // Git may report an error, such as a timeout, although it has already updated the branch. In that case, the push
      // has succeeded.
      if (reached === commit) return;
      if (references.get(headBranch) !== head) throw createHeadBranchChangedError();
      throw reached === base ? error : createBaseBranchChangedError(branches.base);
    }
  }

  return {
    isMergeable,

    async policy(caller: Caller, found: CurrentPullRequest) {
      const { pullRequest, commits } = found;
      shownBases.set(shownBaseKey(caller, found), commits.base);
      const isOwner = context.projectRole(caller.userId, pullRequest.project_id) === 'owner';
      return {
        policy_verified: true,
        squash_allowed: true,
        can_merge: isOwner && (await isMergeable(found)),
        head_sha: commits.head,
        base: pullRequest.base,
        base_sha: commits.base,
        expected_actor: getGitHostLoginName(caller.userId),
      };
    },

    async merge(caller: Caller, found: CurrentPullRequest, expectedHead: string): Promise<void> {
      const { pullRequest, references } = found;
      const { project_id, number } = pullRequest;
      if (pullRequest.state !== 'open') {
        throw createConflictError('not_open', 'This pull request is no longer open.');
      }
      const head = references.get(getBranchRef(pullRequest.head));
      const base = references.get(getBranchRef(pullRequest.base));
      if (!head || !base || head !== expectedHead) throw createHeadBranchChangedError();
      const key = shownBaseKey(caller, found);
      const shownBase = shownBases.get(key);
      shownBases.delete(key);
      if (shownBase && shownBase !== base) throw createBaseBranchChangedError(pullRequest.base);

      const repository = repositories.forMerge(project_id, identityOf(caller.userId));
      const body = pullRequest.body.trimEnd().replace(TRAILING_HTML_COMMENT, '');
      const message = `${pullRequest.title} (#${number})\n\n${body}`.trim();
      const merged = await squashMerge(repository, {
        base,
        head,
        message,
        lastSquashMergedCommit: findMergedHead(found),
      });
      if ('conflicts' in merged) {
        const files = merged.conflicts.slice(0, MAX_NAMED_FILES).join(', ');
        throw createConflictError(
          'merge_conflict',
          `There are merge conflicts in ${files}. Merge "${pullRequest.base}" into "${pullRequest.head}" and resolve them first.`,
        );
      }

      // The merge commit is stored before the base branch is updated. After an interruption, the merge counts as
      // successful if the base branch contains this commit.
      const { commit } = merged;
      store.change(pullRequest, { merge_commit: commit, merged_by: caller.userId });
      await moveBase(pullRequest, { head, base }, commit);
    },

    /** Returns the merge commit and its parents, so that a client can verify what was merged. */
    async result(caller: Caller, { pullRequest, commits }: CurrentPullRequest) {
      const { project_id, state, merge_commit, merged_by } = pullRequest;
      if (state !== 'merged' || !merge_commit || !merged_by) {
        throw createConflictError('not_merged', 'This pull request has not been merged.');
      }
      const parents = await repositories.git(project_id, ['rev-parse', `${merge_commit}^@`]);
      return {
        head_sha: commits.head,
        merge_commit_sha: merge_commit,
        merged_by: getGitHostLoginName(merged_by),
        expected_actor: getGitHostLoginName(caller.userId),
        parents: parents.split('\n').filter(Boolean),
      };
    },
  };
}
