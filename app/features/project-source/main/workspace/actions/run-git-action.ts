import { resolve } from 'node:path';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import {
  commitWithoutNewEnvFiles,
  describeFilesExcludedFromCommits,
  describeFilesNewlyExcludedFromCommits,
  findReasonCheckoutIsUnusable,
  GIT_HOOK_TIMEOUT_MS,
  getCheckoutRoot,
  hasGitEntry,
  isChatWorktree,
  runGit,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import {
  createIpcFailure,
  DISK_FULL,
  isLocalDiskFullMessage,
} from '../../../../../shared/ipc-failure';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type {
  GitActionResult,
  GitOperation,
  UserFilesDecision,
} from '../../../contract/git-actions';
import type { GitPublishState } from '../../../contract/publish-state';
import type { AllowedRoot } from '../../files/allowed-roots';
import type { CollaboratorAccess } from '../../publishing/collaborator-access';
import {
  createGitCommit,
  type EnsureStarterBaseline,
  findCommitObstacle,
  type GitCommitOptions,
  NOTHING_STAGED,
} from '../../publishing/commit';
import { NOTHING_COMMITTED } from '../../publishing/commit-refusal';
import { commitWithDraft } from '../../publishing/commit-with-draft';
import { recordFilesLeftUncommitted } from '../../publishing/files-left-uncommitted';
import { getAndClearGitHookChangesMessage } from '../../publishing/hook-changes';
import { BRANCH_MOVED, COMMIT_FIRST, NOTHING_TO_PROPOSE } from '../../publishing/publish-pr';
import {
  hasCommitsToPush,
  isCheckoutAheadOfBranch,
  readCheckoutStateForCommit,
} from '../../publishing/publish-state';
import { pushGitBranch } from '../../publishing/push';
import {
  createBranchPushErrorHandler,
  explainTemporaryFailure,
  PUSH_REFUSED,
} from '../../publishing/push-failure';
import { createRefusedPushErrorHandler } from '../../publishing/replaced-commit';
import { describeUnavailableSubmodules } from '../../publishing/unavailable-submodules';
import { buildLocalContext } from '../git-context';
import type { GitContextService } from '../observation/git-context-service';
import type { PullRequestService, PullRequestToMerge } from '../observation/pull-requests';
import { rebaseWithoutCommitsRemovedByUser } from '../own-work/drop-removed-commits';
import {
  applyUserFilesDecisionOrAsk,
  checkConsentToPushUserCommits,
  createCommitConsentFailure,
  deleteExcludedFilesFromWorktree,
  type IsSentToExternalHost,
} from '../own-work/user-consent';
import { listStagedFiles } from '../own-work/user-files';
import { assertBranchStillMatches, explainUnfinishedOperation } from './git-action-view';
import { validPrNumber } from './pull-request-metadata';
import {
  draftGitCommitMessageForProject,
  type GenerateCommitDraft,
} from './suggest-commit-message';
import {
  areChangesLeftOut,
  createQuestionAboutUncommittedFiles,
} from './uncommitted-files-question';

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
  ownFiles?: UserFilesDecision;
  includesUncommittedFiles?: boolean;
  isPushedNext?: boolean;
  sendsOwnCommits?: boolean;
  isSent: IsSentToExternalHost;
  projectId?: string | null;
  /** The branch into which the conversation's branch will be merged. Defaults to the repository's default branch. */
  baseBranch?: string | null;
  /** The number of the pull request that is linked to the conversation. */
  linkedPr?: number | null;
  prNumber?: unknown;
  /** The last commit of the pull request when the user saw it. */
  prHeadSha?: string | null;
  mergeTarget?: Pick<PullRequestToMerge, 'authorizedRepository' | 'managedForgeOnly'>;
  /** Set if a collaborator runs the action, and not the user of this computer. */
  guest?: CollaboratorAccess;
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

/** Joins sentences. Ends each one with a period, except for the last one, which may end with an address. */
const sentences = (...parts: string[]): string =>
  parts
    .filter(Boolean)
    .map((part, index, all) =>
      index === all.length - 1 || /[.!?]$/.test(part) ? part : `${part}.`,
    )
    .join(' ');

const NOTHING_TO_COMMIT = 'There are no local changes to commit.';

const beginsWith = (beginnings: string[]) => (refusal: string) =>
  beginnings.some((beginning) => refusal.startsWith(beginning));

const hasFoundNothing = beginsWith([NOTHING_TO_COMMIT, NOTHING_STAGED, NOTHING_TO_PROPOSE]);

const isHookError = beginsWith([NOTHING_COMMITTED, PUSH_REFUSED]);

const HAS_NEW_WORK = [COMMIT_FIRST, BRANCH_MOVED];
const STILL_AT_WORK =
  'Files changed while the pull request was being prepared. Try again when the agent has finished.';

const NOTHING_TO_PUSH = 'There are no committed changes to push.';
const STAYED_UNCOMMITTED = 'The uncommitted files were left out.';
const ONLY_OWN_FILES = 'Nothing was committed, because you chose to leave out all changed files.';

/** Returns whether the action commits all changes and then pushes them. */
const isCommitAndPush = ({ operation, isPushedNext = false }: GitActionRunRequest) =>
  operation === 'push' || operation === 'create-pr' || (operation === 'commit' && isPushedNext);

/** A single git action in one checkout. */
class GitActionRun {
  private readonly checkout: string;
  /** `note` tells the user where to find the files that were removed from the worktree before the commit. */
  private leftOut: { note: string } | null = null;
  /** Whether to push only what is already committed. All other changes then stay as they are. */
  private keepsChangesUncommitted = false;
  private hasCommitted = false;

  constructor(
    private readonly request: GitActionRunRequest,
    private readonly services: GitActionRunServices,
  ) {
    this.checkout = resolve(request.projectPath);
  }

  async run(): Promise<GitActionResult> {
    const result = await this.act().catch((error) => createIpcFailure(getErrorMessage(error)));
    const finalResult = await (this.leftOut
      ? this.withoutOwnFiles(result, this.leftOut.note)
      : this.explained(result));
    return finalResult.success && this.hasCommitted
      ? { ...finalResult, hasCommitted: true }
      : finalResult;
  }

  private explained = async (result: GitActionResult): Promise<GitActionResult> =>
    result.success ? result : { ...result, error: await this.explain(result.error) };

  /**
   * Adds a note that the user's own files were left out. If there was nothing else to commit or push, the action counts
   * as successful.
   */
  private async withoutOwnFiles(result: GitActionResult, note: string): Promise<GitActionResult> {
    this.forgetWhatWasSeen();
    const hadNothingToDo =
      !result.success && (hasFoundNothing(result.error) || result.error === NOTHING_TO_PUSH);
    const finalResult = hadNothingToDo ? done(ONLY_OWN_FILES) : await this.explained(result);
    if (!note) return finalResult;
    if (!finalResult.success) {
      return { ...finalResult, error: sentences(finalResult.error, note) };
    }
    return { ...finalResult, message: sentences(finalResult.message, note), hasMoreToDo: true };
  }

  private async act(): Promise<GitActionResult> {
    const { operation } = this.request;
    if (!this.services.isProjectRootRegistered(this.checkout)) {
      return createIpcFailure('Project path is not registered');
    }
    const { pullRequests } = this.services.gitContextService;
    const problem = findReasonCheckoutIsUnusable(this.checkout);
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
        const question =
          (await this.askAboutUncommittedFiles(state)) ?? (await this.settleOwnWork());
        return question ?? this.commitOrPush(this.leftOut ? await this.ready() : state);
      });
    }
    const state = await this.ready();
    if (operation === 'push-base') return withProjectGitLock(this.checkout, () => this.pushBase());
    if (operation === 'create-pr' && pullRequests) {
      const question = await withProjectGitLock(
        this.checkout,
        async () => (await this.askAboutUncommittedFiles(state)) ?? this.settleOwnWork(),
      );
      return question ?? this.createPr(pullRequests, this.leftOut ? await this.ready() : state);
    }
    return createIpcFailure('Unsupported Git action.');
  }

  /**
   * If the action would commit and push files that the user has left out by committing only the staged changes, returns
   * the question whether to include them. Returns null otherwise, or if the user has already answered.
   */
  private async askAboutUncommittedFiles(state: GitPublishState): Promise<GitActionResult | null> {
    const { guest, includesUncommittedFiles, isSent } = this.request;
    if (!isCommitAndPush(this.request)) return null;
    this.keepsChangesUncommitted = await areChangesLeftOut(
      this.checkout,
      state,
      includesUncommittedFiles,
    );
    const isAnswered = this.keepsChangesUncommitted || includesUncommittedFiles !== undefined;
    if (!state.hasChanges || isAnswered) return null;
    return createQuestionAboutUncommittedFiles(this.checkout, isSent, guest);
  }

  /**
   * Checks whether the user has agreed to commit their own files and push their own commits. If not, returns the
   * question for the user. Returns null otherwise.
   */
  private async settleOwnWork(): Promise<GitActionResult | null> {
    const { guest, isSent, operation, ownFiles, sendsOwnCommits } = this.request;
    const staged = operation === 'commit-staged' ? await listStagedFiles(this.checkout) : undefined;
    if (guest) {
      if (this.keepsChangesUncommitted) return null;
      // Removes the files that the user has excluded from the commits of all chats. `CollaboratorPermissions` has
      // already asked the user whether the collaborator may commit the user's other files.
      const note = await deleteExcludedFilesFromWorktree(this.checkout, isSent, staged);
      if (note !== null) this.leftOut = { note };
      return null;
    }
    const pushesChatBranch = !operation.startsWith('commit') && isChatWorktree(this.checkout);
    if (pushesChatBranch) {
      const isPush = operation === 'push';
      const consent = { isSent, hasUserApprovedPush: sendsOwnCommits, isPush };
      const refusal = await checkConsentToPushUserCommits(this.checkout, consent);
      if (refusal) return refusal;
    }
    if (this.keepsChangesUncommitted) return null;
    const { question, note } = await applyUserFilesDecisionOrAsk(this.checkout, ownFiles, {
      staged,
      isSent,
    });
    if (note !== null) this.leftOut = { note };
    return question && createCommitConsentFailure(question);
  }

  private async leaveTakenBack(): Promise<GitActionResult> {
    const reason = explainUnfinishedOperation(this.checkout);
    if (reason) return createIpcFailure(reason);
    const refusal = await rebaseWithoutCommitsRemovedByUser(
      this.checkout,
      this.services.resolveIdentity,
    );
    this.forgetWhatWasSeen();
    return (
      refusal ??
      done(
        'The commits that you removed in your project folder were also removed from this chat’s branch.',
      )
    );
  }

  /**
   * Returns an error message that tells the user what to do. If there was nothing to commit, the message also lists the
   * changed files that are never committed.
   */
  private async explain(refusal: string): Promise<string> {
    if (isLocalDiskFullMessage(refusal)) return DISK_FULL;
    if (isHookError(refusal)) return refusal;
    if (!hasFoundNothing(refusal)) return explainTemporaryFailure(refusal) ?? refusal;
    const excludedFiles = await commitWithoutNewEnvFiles(this.checkout, () =>
      describeFilesExcludedFromCommits(this.checkout),
    ).catch(() => '');
    return sentences(refusal, excludedFiles);
  }

  /**
   * Returns the state of the checkout. Throws an error if the checkout isn't on the branch that was shown to the user.
   */
  private async ready(): Promise<GitPublishState> {
    const { expectedBranch } = this.request;
    const state = await readCheckoutStateForCommit(this.checkout);
    if (expectedBranch && state.branch !== expectedBranch) {
      throw new Error(`The checked-out branch changed from ${expectedBranch} to ${state.branch}.`);
    }
    return state;
  }

  private async commitOrPush(state: GitPublishState): Promise<GitActionResult> {
    const isPush = this.request.operation === 'push';
    const hasOnlyCommits = state.hasChanges && isPush && (await this.hasOnlyToPush(state));
    const mustCommit = state.hasChanges && !hasOnlyCommits && !this.keepsChangesUncommitted;
    if (mustCommit) {
      const refusal = await this.commit(state);
      if (refusal) return refusal;
      if (isPush) return this.push(state, 'Committed and pushed successfully.');
      const notes = [
        describeFilesNewlyExcludedFromCommits(this.checkout),
        getAndClearGitHookChangesMessage(this.checkout),
      ];
      return done(sentences('Committed changes successfully.', ...notes));
    }

    if (!isPush) {
      return this.keepsChangesUncommitted
        ? done(STAYED_UNCOMMITTED)
        : createIpcFailure(NOTHING_TO_COMMIT);
    }
    const hasCommits = await hasCommitsToPush(this.checkout, state);
    if (!hasCommits) return createIpcFailure(NOTHING_TO_PUSH);
    return this.push(state, 'Pushed branch successfully.');
  }

  /**
   * Returns whether there are commits to push, but nothing to commit. Ignores uncommitted changes in submodules,
   * because a commit can't include them.
   */
  private async hasOnlyToPush(state: GitPublishState): Promise<boolean> {
    const read = { withoutSubmoduleFiles: true };
    const { hasChanges } = await readCheckoutStateForCommit(this.checkout, read);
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
    const draftRequest = {
      branch: state.branch || null,
      conversation_title: conversationTitle,
      model_selection: modelSelection,
    };
    const commit = async (message: string) => {
      assertBranchStillMatches(state, await readCheckoutStateForCommit(this.checkout));
      return createGitCommit(this.checkout, message, { ...options, ensureStarterBaseline });
    };
    const draft = () =>
      draftGitCommitMessageForProject(this.checkout, draftRequest, this.services, {
        stagedOnly,
        guest,
      });
    const userMessage = commitMessage?.trim();
    const result = userMessage
      ? await commit(userMessage)
      : await commitWithDraft(this.checkout, state, draft, commit, { stagedOnly, guest });
    if (!result.success) return result;
    this.hasCommitted = true;
    if (stagedOnly) await recordFilesLeftUncommitted(this.checkout);
    this.forgetWhatWasSeen();
    return null;
  }

  private async push(state: GitPublishState, message: string): Promise<GitActionResult> {
    assertBranchStillMatches(state, await readCheckoutStateForCommit(this.checkout));
    const result = await pushGitBranch(this.checkout)
      .catch(createRefusedPushErrorHandler(this.checkout, state.branch))
      .catch(createBranchPushErrorHandler(state.branch));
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
      }).catch(createRefusedPushErrorHandler(this.checkout, branch));
    } catch (error) {
      if (!/\((?:fetch first|non-fast-forward)\)/.test(getErrorMessage(error))) {
        return createBranchPushErrorHandler(branch)(error);
      }
      const instructions = `Run git pull --no-rebase origin ${branch} in your project folder, then push again.`;
      return createIpcFailure(`The remote has newer commits on ${branch}. ${instructions}`);
    }
    this.forgetWhatWasSeen();
    return done(`Pushed ${branch}.`);
  }

  private async merge(pullRequests: PullRequestService): Promise<GitActionResult> {
    const number = validPrNumber(this.request.prNumber);
    if (!number) return createIpcFailure('PR number is required to merge.');
    const { guest, mergeTarget, prHeadSha } = this.request;
    const expectedHead = guest?.mergeableCommit || prHeadSha || undefined;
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
    pullRequests: PullRequestService,
    state: GitPublishState,
  ): Promise<GitActionResult> {
    const context = await buildLocalContext(this.checkout, this.request.baseBranch);
    const { branch } = context;
    const baseBranch = context.baseBranch || 'main';
    assertBranchStillMatches({ branch }, state);
    if (!state.hasHead)
      return createIpcFailure('Create an initial commit before using this action.');
    // Don't create an empty pull request if the only changes were in the user's own files, which were left out.
    if (
      this.leftOut &&
      !state.hasChanges &&
      !(await isCheckoutAheadOfBranch(this.checkout, baseBranch))
    ) {
      return done(ONLY_OWN_FILES);
    }
    const { conversationId, conversationTitle, latestUserText, modelSelection } = this.request;
    const { commitMessage = null, guest, linkedPr, projectId = null } = this.request;
    const hasNewCommits = await hasCommitsToPush(this.checkout, state);
    const result = await pullRequests.create(this.checkout, {
      title: null,
      body: null,
      commitMessage,
      branch,
      projectId,
      baseBranch,
      linkedPr,
      keepsChangesUncommitted: this.keepsChangesUncommitted,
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
    this.hasCommitted = state.hasChanges && !this.keepsChangesUncommitted;
    this.forgetWhatWasSeen();
    const { pr, existing } = result;
    const verb = existing ? 'Found existing PR' : 'Created PR';
    const notes = await this.tellWhatStays();
    const actualBase = pr?.baseBranch ?? baseBranch;
    const hasExpectedBase = actualBase === baseBranch || pr?.number === linkedPr;
    const baseNote = hasExpectedBase
      ? ''
      : `Its base branch is ${actualBase}, because origin has no branch ${baseBranch}.`;
    const pushNote = existing && hasNewCommits ? 'Your new commits were pushed.' : '';
    const uncommittedNotes = this.keepsChangesUncommitted ? [pushNote, STAYED_UNCOMMITTED] : [];
    const summary = `${verb} #${pr?.number}: ${pr?.url}`;
    const message = sentences(summary, ...uncommittedNotes, baseNote, notes);
    return { success: true, pr, message, ...(notes && { hasMoreToDo: true }) };
  }

  /** Returns notes for the user about files that weren't committed, or that other people won't receive. */
  private tellWhatStays = async () =>
    sentences(
      describeFilesNewlyExcludedFromCommits(this.checkout),
      getAndClearGitHookChangesMessage(this.checkout),
      await describeUnavailableSubmodules(this.checkout),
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
