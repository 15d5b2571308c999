import { resolve } from 'node:path';
import { messageOf } from '../../../../../../base/common/message-of';
import {
  commitWithoutNewEnvFiles,
  describeExcludedFiles,
  findCheckoutProblem,
  GIT_HOOK_TIMEOUT_MS,
  getAndClearExcludedFilesMessage,
  getCheckoutRoot,
  hasGitEntry,
  isChatWorktree,
  runGit,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import {
  createIpcFailure,
  DISK_FULL,
  reportsFullLocalDisk,
} from '../../../../../shared/ipc-failure';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type { GitActionResult, GitOperation, OwnFilesAnswer } from '../../../contract/git-actions';
import type { GitPublishState } from '../../../contract/publish-state';
import type { AllowedRoot } from '../../files/allowed-roots';
import {
  createGitCommit,
  type EnsureStarterBaseline,
  findCommitObstacle,
  type GitCommitOptions,
  NOTHING_STAGED,
} from '../../publishing/commit';
import { NOTHING_COMMITTED } from '../../publishing/commit-refusal';
import type { GuestView } from '../../publishing/guest-view';
import { tellOfHookChanges } from '../../publishing/hook-changes';
import { commitWithDraft } from '../../publishing/kept-message';
import { BRANCH_MOVED, COMMIT_FIRST, NOTHING_TO_PROPOSE } from '../../publishing/publish-pr';
import {
  hasCommitsBeyond,
  hasCommitsToPush,
  readStateForCommit,
} from '../../publishing/publish-state';
import { pushGitBranch } from '../../publishing/push';
import { explainBranchPush, explainTrouble, PUSH_REFUSED } from '../../publishing/push-failure';
import { explainRefusedPush } from '../../publishing/replaced-commit';
import { tellWhatOthersLack } from '../../publishing/what-others-lack';
import { buildLocalContext } from '../git-context';
import type { GitContextService } from '../observation/git-context-service';
import type { MergePullRequest, PullRequests } from '../observation/pull-requests';
import { dropRemovedCommits } from '../own-work/drop-removed-commits';
import {
  checkUserCommitsBeforePush,
  createOwnFilesFailure,
  type IsSent,
  prepareUserFilesForCommit,
  removeLeftOutFiles,
} from '../own-work/user-consent';
import { listStagedFiles } from '../own-work/user-files';
import { draftGitCommitMessageForProject, type GenerateCommitDraft } from './draft-commit';
import { assertBranchStillMatches, explainOperation } from './git-action-view';
import { validPrNumber } from './pull-request-metadata';

export interface GitActionRunRequest {
  operation: GitOperation;
  projectPath: string;
  /** The branch that the user saw when the action started. */
  expectedBranch: string | null;
  conversationId: string | null;
  conversationTitle: string | null;
  latestUserText: string | null;
  modelSelection: ModelSelection | null;
  commitMessage?: string | null;
  ownFiles?: OwnFilesAnswer;
  sendsOwnCommits?: boolean;
  isSent: IsSent;
  projectId?: string | null;
  /** The branch into which the conversation's branch will be merged. Defaults to the repository's default branch. */
  baseBranch?: string | null;
  /** The number of the pull request that is linked to the conversation. */
  linkedPr?: number | null;
  prNumber?: unknown;
  /** The last commit of the pull request that the user has seen. */
  prHeadSha?: string | null;
  /** The only repository in which a pull request may be merged. */
  mergeTarget?: Pick<MergePullRequest, 'authorizedRepository' | 'managedForgeOnly'>;
  /** Set if a collaborator runs the action, and not the user of this computer. */
  guest?: GuestView;
}

export interface GitActionRunServices {
  isProjectRootRegistered: (path: string) => boolean;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  generateCommitDraft: GenerateCommitDraft;
  gitContextService: GitContextService;
  ensureStarterBaseline?: EnsureStarterBaseline;
  /** Returns the author for commits if git has no name and email. */
  resolveIdentity?: GitCommitOptions['resolveIdentity'];
}

const done = (message: string): GitActionResult => ({ success: true, message });

const sentences = (...parts: string[]): string => parts.filter(Boolean).join(' ');

const NOTHING_TO_COMMIT = 'There are no local changes to commit.';

const beginsWith = (beginnings: string[]) => (refusal: string) =>
  beginnings.some((beginning) => refusal.startsWith(beginning));

/** Returns whether an action failed because there was nothing to do. */
const hasFoundNothing = beginsWith([NOTHING_TO_COMMIT, NOTHING_STAGED, NOTHING_TO_PROPOSE]);

/** Returns whether an error quotes a git hook, whose output can be about anything. */
const isHookError = beginsWith([NOTHING_COMMITTED, PUSH_REFUSED]);

/** Errors that mean that files or commits have changed while a pull request was being created. */
const HAS_NEW_WORK = [COMMIT_FIRST, BRANCH_MOVED];
const STILL_AT_WORK =
  'Files have changed while the pull request was prepared. Try again once the agent has finished.';

const NOTHING_TO_PUSH = 'There are no committed changes to push.';
const ONLY_OWN_FILES = 'Your own files were left out. There was nothing else.';

/** A single git action in one checkout. */
class GitActionRun {
  private readonly checkout: string;
  /**
   * Set if the user's own files were removed from the worktree before the commit. `note` tells the user where they are.
   */
  private leftOut: { note: string } | null = null;

  constructor(
    private readonly request: GitActionRunRequest,
    private readonly services: GitActionRunServices,
  ) {
    this.checkout = resolve(request.projectPath);
  }

  async run(): Promise<GitActionResult> {
    const result = await this.act().catch((error) => createIpcFailure(messageOf(error)));
    if (this.leftOut) return this.withoutOwnFiles(result, this.leftOut.note);
    return this.explained(result);
  }

  private explained = async (result: GitActionResult): Promise<GitActionResult> =>
    result.success ? result : { ...result, error: await this.explain(result.error) };

  /**
   * Adds a note about the user's own files to the result. If nothing else could be committed or pushed, the action
   * counts as successful.
   */
  private async withoutOwnFiles(result: GitActionResult, note: string): Promise<GitActionResult> {
    this.forgetWhatWasSeen();
    const isOver =
      !result.success && (hasFoundNothing(result.error) || result.error === NOTHING_TO_PUSH);
    const explained = isOver ? done(ONLY_OWN_FILES) : await this.explained(result);
    if (!note) return explained;
    return explained.success
      ? { ...explained, message: sentences(explained.message, note), hasMoreToDo: true }
      : { ...explained, error: sentences(explained.error, note) };
  }

  private async act(): Promise<GitActionResult> {
    const { operation } = this.request;
    if (!this.services.isProjectRootRegistered(this.checkout)) {
      return createIpcFailure('Project path is not registered');
    }
    const { pullRequests } = this.services.gitContextService;
    const problem = findCheckoutProblem(this.checkout);
    if (problem) return createIpcFailure(problem);
    if (operation === 'merge-pr' && pullRequests) return this.merge(pullRequests);
    if (!hasGitEntry(getCheckoutRoot(this.checkout)))
      return createIpcFailure('Not a Git repository.');
    if (operation === 'leave-taken-back') {
      return withProjectGitLock(this.checkout, () => this.leaveTakenBack());
    }
    if (operation === 'commit' || operation === 'commit-staged' || operation === 'push') {
      return withProjectGitLock(this.checkout, async () => {
        const state = await this.ready();
        const question = await this.settleOwnWork();
        return question ?? this.commitOrPush(this.leftOut ? await this.ready() : state);
      });
    }
    const state = await this.ready();
    if (operation === 'push-base') return withProjectGitLock(this.checkout, () => this.pushBase());
    if (operation === 'create-pr' && pullRequests) {
      const question = await withProjectGitLock(this.checkout, () => this.settleOwnWork());
      return question ?? this.createPr(pullRequests, this.leftOut ? await this.ready() : state);
    }
    return createIpcFailure('Unsupported Git action.');
  }

  /**
   * Checks whether the user has agreed to commit or push his own files and commits. Returns the question to him if he
   * hasn't, otherwise null.
   */
  private async settleOwnWork(): Promise<GitActionResult | null> {
    const { guest, isSent, operation, ownFiles, sendsOwnCommits } = this.request;
    const staged = operation === 'commit-staged' ? await listStagedFiles(this.checkout) : undefined;
    if (guest) {
      // The host has already been asked about the collaborator's request. His own files stay excluded if he has said so
      // before.
      const note = await removeLeftOutFiles(this.checkout, isSent, staged);
      if (note !== null) this.leftOut = { note };
      return null;
    }
    // In the project folder, users push their own branch, so they needn't be asked.
    const isSending = !operation.startsWith('commit') && isChatWorktree(this.checkout);
    const settling = { isSent, sendsOwnCommits, isPush: operation === 'push' };
    const refusal = isSending && (await checkUserCommitsBeforePush(this.checkout, settling));
    if (refusal) return refusal;
    const { question, note } = await prepareUserFilesForCommit(this.checkout, ownFiles, {
      staged,
      isSent,
    });
    if (note !== null) this.leftOut = { note };
    return question && createOwnFilesFailure(question);
  }

  private async leaveTakenBack(): Promise<GitActionResult> {
    const reason = explainOperation(this.checkout);
    if (reason) return createIpcFailure(reason);
    const refusal = await dropRemovedCommits(this.checkout, this.services.resolveIdentity);
    this.forgetWhatWasSeen();
    return refusal ?? done('This chat goes on without what you have taken back.');
  }

  /**
   * Returns an error that tells the user what to do. If there was nothing to commit, it names files that are never
   * committed.
   */
  private async explain(refusal: string): Promise<string> {
    if (reportsFullLocalDisk(refusal)) return DISK_FULL;
    if (isHookError(refusal)) return refusal;
    if (!hasFoundNothing(refusal)) return explainTrouble(refusal) ?? refusal;
    const describe = () => describeExcludedFiles(this.checkout);
    return sentences(
      refusal,
      await commitWithoutNewEnvFiles(this.checkout, describe).catch(() => ''),
    );
  }

  /** Returns the state of the checkout. Throws unless it is on the branch that the user saw. */
  private async ready(): Promise<GitPublishState> {
    const { expectedBranch } = this.request;
    const state = await readStateForCommit(this.checkout);
    if (!expectedBranch || state.branch === expectedBranch) return state;
    throw new Error(`The checked-out branch changed from ${expectedBranch} to ${state.branch}.`);
  }

  private async commitOrPush(state: GitPublishState): Promise<GitActionResult> {
    const isPush = this.request.operation === 'push';
    if (state.hasChanges && !(isPush && (await this.hasOnlyToPush(state)))) {
      const refusal = await this.commit(state);
      if (refusal) return refusal;
      if (!isPush) {
        const notes = [
          getAndClearExcludedFilesMessage(this.checkout),
          tellOfHookChanges(this.checkout),
        ];
        return done(sentences('Committed changes successfully.', ...notes));
      }
      return this.push(state, 'Committed and pushed successfully.');
    }
    if (!isPush) return createIpcFailure(NOTHING_TO_COMMIT);
    if (!(await hasCommitsToPush(this.checkout, state))) {
      return createIpcFailure(NOTHING_TO_PUSH);
    }
    return this.push(state, 'Pushed branch successfully.');
  }

  /**
   * Returns whether there are commits to push, but nothing to commit. Ignores uncommitted changes in submodules,
   * because a commit can't include them.
   */
  private async hasOnlyToPush(state: GitPublishState): Promise<boolean> {
    const read = { withoutSubmoduleFiles: true };
    const { hasChanges } = await readStateForCommit(this.checkout, read);
    return !hasChanges && hasCommitsToPush(this.checkout, state);
  }

  /** Commits the changes. Returns null on success. */
  private async commit(state: GitPublishState): Promise<GitActionResult | null> {
    const { commitMessage, conversationTitle, guest, modelSelection, operation } = this.request;
    const { ensureStarterBaseline, resolveIdentity } = this.services;
    const stagedOnly = operation === 'commit-staged';
    const options = { stagedOnly, resolveIdentity, guest };
    const obstacle = await findCommitObstacle(this.checkout, options);
    if (obstacle) return createIpcFailure(obstacle);
    const about = {
      branch: state.branch || null,
      conversation_title: conversationTitle,
      model_selection: modelSelection,
    };
    const commit = async (message: string) => {
      assertBranchStillMatches(state, await readStateForCommit(this.checkout));
      return createGitCommit(this.checkout, message, { ...options, ensureStarterBaseline });
    };
    const draft = () =>
      draftGitCommitMessageForProject(this.checkout, about, this.services, { stagedOnly, guest });
    const own = commitMessage?.trim();
    const result = await (own
      ? commit(own)
      : commitWithDraft(this.checkout, state, draft, commit, { stagedOnly, guest }));
    if (!result.success) return result;
    this.forgetWhatWasSeen();
    return null;
  }

  private async push(state: GitPublishState, message: string): Promise<GitActionResult> {
    assertBranchStillMatches(state, await readStateForCommit(this.checkout));
    const result = await pushGitBranch(this.checkout)
      .catch(explainRefusedPush(this.checkout, state.branch))
      .catch(explainBranchPush(state.branch));
    if (!result.success) return result;
    this.forgetWhatWasSeen();
    return done(sentences(message, await this.tellWhatStays()));
  }

  /** Pushes the base branch of the conversation, which may be checked out elsewhere. */
  private async pushBase(): Promise<GitActionResult> {
    const context = await buildLocalContext(this.checkout, this.request.baseBranch);
    const branch = context.baseBranch || 'main';
    const ref = `refs/heads/${branch}`;
    try {
      await runGit(['push', 'origin', `${ref}:${ref}`], this.checkout, {
        timeoutMs: GIT_HOOK_TIMEOUT_MS,
      }).catch(explainRefusedPush(this.checkout, branch));
    } catch (error) {
      if (!/\((?:fetch first|non-fast-forward)\)/.test(messageOf(error))) {
        return explainBranchPush(branch)(error);
      }
      const instructions = `Run git pull --no-rebase origin ${branch} in your project folder, then push again.`;
      return createIpcFailure(`Others have pushed to ${branch}, too. ${instructions}`);
    }
    this.forgetWhatWasSeen();
    return done(`Pushed ${branch}.`);
  }

  private async merge(pullRequests: PullRequests): Promise<GitActionResult> {
    const number = validPrNumber(this.request.prNumber);
    if (!number) return createIpcFailure('PR number is required to merge.');
    const { guest, mergeTarget, prHeadSha } = this.request;
    const expectedHead = guest?.mayBring || prHeadSha || undefined;
    const request = {
      number,
      method: 'squash' as const,
      expectedHead,
      ...mergeTarget,
      ...(guest && { isForGuest: true }),
    };
    const result = await pullRequests.merge(this.checkout, request);
    if (!result.success) return result;
    this.forgetWhatWasSeen();
    const { pr, message, hasMoreToDo } = result;
    return { success: true, pr, message, hasMoreToDo };
  }

  private async createPr(
    pullRequests: PullRequests,
    state: GitPublishState,
  ): Promise<GitActionResult> {
    const context = await buildLocalContext(this.checkout, this.request.baseBranch);
    const { branch } = context;
    const baseBranch = context.baseBranch || 'main';
    assertBranchStillMatches({ branch }, state);
    if (!state.hasHead)
      return createIpcFailure('Create an initial commit before using this action.');
    // If only the user's own files had changed, there is nothing left for a pull request.
    if (this.leftOut && !state.hasChanges && !(await hasCommitsBeyond(this.checkout, baseBranch))) {
      return done(ONLY_OWN_FILES);
    }
    const { conversationId, conversationTitle, latestUserText, modelSelection } = this.request;
    const { commitMessage = null, guest, linkedPr, projectId = null } = this.request;
    const result = await pullRequests.create(this.checkout, {
      title: null,
      body: null,
      commitMessage,
      branch,
      projectId,
      baseBranch,
      linkedPr,
      allowCreateAfterClosed: true,
      conversationId,
      conversationTitle,
      latestUserText,
      model_selection: modelSelection,
      guest,
    });
    if (!result.success) {
      return HAS_NEW_WORK.includes(result.error) ? { ...result, error: STILL_AT_WORK } : result;
    }
    this.forgetWhatWasSeen();
    const { pr, existing } = result;
    const verb = existing ? 'Found existing PR' : 'Created PR';
    const notes = await this.tellWhatStays();
    const target = pr?.baseBranch ?? baseBranch;
    const isExpected = target === baseBranch || pr?.number === linkedPr;
    const moved = isExpected
      ? ''
      : `It goes into ${target}, as origin has no branch ${baseBranch}.`;
    const message = sentences(`${verb} #${pr?.number}: ${pr?.url}`, moved, notes);
    return { success: true, pr, message, ...(notes && { hasMoreToDo: true }) };
  }

  /** Returns notes for the user about files that weren't committed or that others can't fetch. */
  private tellWhatStays = async () =>
    sentences(
      getAndClearExcludedFilesMessage(this.checkout),
      tellOfHookChanges(this.checkout),
      await tellWhatOthersLack(this.checkout),
    );

  private forgetWhatWasSeen(): void {
    this.services.gitContextService.invalidate(this.checkout);
  }
}

/** Commits, pushes, or creates or merges a pull request. Failures are returned, never thrown. */
export function runGitActionForProject(
  request: GitActionRunRequest,
  services: GitActionRunServices,
): Promise<GitActionResult> {
  return new GitActionRun(request, services).run();
}
