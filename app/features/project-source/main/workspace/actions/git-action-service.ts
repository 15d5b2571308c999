/*
 * Answers panels' requests for the git state of a checkout, keeps subscribed panels up to date,
 * and runs git actions. Reads, subscriptions and the refresh after an action all go through one
 * build step, which loads the conversation, chooses the checkout and leaves the git work to a
 * helper. An action first passes the checks for remote conversations and merge targets, then runs,
 * then the view is rebuilt, the pull request is stored and matching subscriptions are shown the
 * result. The last known conversations serve as a fallback when the cloud service is slow or
 * fails. Once disposed, the service refuses new requests, and builds still under way no longer
 * store metadata.
 */
import { withDeadline } from '../../../../../../base/common/deadline';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../../base/common/repository-name';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import { readGitHubOrigin } from '../../../../../../base/node/github-repository-name';
import { createIpcFailure } from '../../../../../shared/ipc-failure';
import type { DesktopShell, Sender } from '../../../../../shell';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type {
  GitActionAnswer,
  GitActionRequest,
  GitActionResult,
  GitActionViewAnswer,
  GitActionViewEvent,
  GitActionViewRequest,
} from '../../../contract/git-actions';
import type { PullRequestInfo } from '../../../contract/pull-requests';
import { Subscriptions } from '../../files/subscriptions';
import { usesExternalGitHost } from '../../publishing/external-remotes';
import type { ConversationGitCalls } from '../git-context';
import { persistGitActionPullRequestMetadata } from './conversation-metadata';
import { emptyView } from './git-action-view';
import {
  type GitActionViewAndConversation,
  refreshGitStatusForConversation,
} from './git-action-view-storage';
import { isConversationLinkedPullRequest } from './pull-request-metadata';
import {
  type GitActionRunRequest,
  type GitActionRunServices,
  runGitActionForProject,
} from './run-git-action';
import { type BuildOptions, ViewSubscription } from './view-subscription';

/**
 * The whole object is also handed to the action runner, which is why it extends the services that
 * the runner needs.
 */
interface GitActionServiceOptions extends GitActionRunServices {
  windows: Pick<DesktopShell['windows'], 'fromContents'>;
  conversations: ConversationGitCalls;
  /** Returns whether git may be used in the folder. Includes folders that have just been added to the account. */
  authorizeProjectRoot: (path: string) => Promise<boolean>;
  /** Returns which git host stores the project's code. */
  readProjectSource: (projectId: string) => Promise<{
    provider: 'vostrel' | 'github' | null;
    repository: string | null;
  } | null>;
  /** Sends the current address of the project's repository to the cloud service, which saves it. */
  registerProjectAnew: (projectId: string) => Promise<void>;
}

/**
 * After this many milliseconds, a conversation read falls back to the last known record.
 */
const SERVICE_TIMEOUT_MS = 3000;
/**
 * A failed result with one of these codes means that nothing has run yet. It goes straight back to
 * the caller, without a new view and without storing anything.
 */
const QUESTION_CODES = ['OWN_FILES', 'OWN_COMMITS', 'UNCOMMITTED_FILES'];
const DISPOSED = { success: false as const, error: 'Git action service has been disposed.' };

/** Returns whether the conversation's files are on another computer. */
const isRemote = (
  { remoteConversationId }: GitActionViewRequest,
  conversation: ConversationRecord | null,
): boolean =>
  Boolean(remoteConversationId) ||
  conversation?.host_runtime?.location === 'cloud' ||
  conversation?.access_role === 'collaborator';

/**
 * A missing path becomes an empty string, so two requests without a path compare as equal.
 */
const keyOfPath = (path?: string | null) => (path ? canonicalPathKey(path) : '');

/**
 * Identifies what a request is about, so that events and subscriptions can be matched to it. A
 * request with just the conversation 'c' gives 'c::no-project::no-remote'; the placeholders keep
 * each part in its position.
 */
const scopeKey = ({ conversationId, projectPath, remoteConversationId }: GitActionViewRequest) =>
  [
    conversationId || 'no-conversation',
    keyOfPath(projectPath) || 'no-project',
    remoteConversationId || 'no-remote',
  ].join('::');

/**
 * The path in the request wins over the checkout stored with the conversation. An empty path
 * counts as missing.
 */
const checkoutFor = (
  { projectPath }: GitActionViewRequest,
  conversation: ConversationRecord | null,
) => projectPath || conversation?.metadata?.git?.resolved_project_path || null;

/**
 * Provides the git state of conversations' checkouts to panels, and runs the git actions that the user chooses there.
 */
export class GitActionService {
  private readonly subscriptions = new Subscriptions<GitActionViewEvent>(
    'git-action-view-',
    PROJECT_SOURCE_IPC.gitActionViewEvent,
  );
  /**
   * Holds the subscription objects themselves, because an action's result has to be matched
   * against each one's request, not against a subscription id.
   */
  private readonly live = new Set<ViewSubscription>();
  /** The last known state of each conversation. */
  private readonly known = new Map<string, ConversationRecord>();
  private isDisposed = false;

  constructor(private readonly options: GitActionServiceOptions) {}

  /**
   * Returns the git state of a conversation's checkout, and which git actions are available. Reads the checkout again
   * if `forceRefresh` is true.
   */
  async getView(request: GitActionViewRequest, forceRefresh = false): Promise<GitActionViewAnswer> {
    // The answer carries an empty view even on failure, so the caller finds a snapshot in either
    // case.
    if (this.isDisposed) return { ...DISPOSED, snapshot: emptyView() };
    // Reading a view isn't free of side effects: by default the build may also update the
    // conversation's stored git metadata.
    const { view, conversation } = await this.buildView(request, { forceRefresh });
    return { success: true, snapshot: view, conversation };
  }

  /**
   * Runs one action from check to stored result. Refusals come back as failure answers before git
   * is touched. The conversation is read here for the action's inputs and again in the rebuild
   * afterwards, so the second read can pick up what has changed since.
   */
  async run(request: GitActionRequest): Promise<GitActionAnswer> {
    if (this.isDisposed) return DISPOSED;
    const { conversation } = await this.readConversation(request);
    if (isRemote(request, conversation)) {
      return createIpcFailure('Remote Git actions must use the runtime gateway.');
    }
    const projectPath = checkoutFor(request, conversation);
    if (!projectPath) return createIpcFailure('Open a project before using git actions.');
    const isMerge = request.operation === 'merge-pr';
    // Pull requests can only be created and merged in a repository that the cloud service knows.
    const isAboutPr = isMerge || request.operation === 'create-pr';
    // The target has three meanings: an object names where pull requests may go, null means that
    // the repository is unknown, and undefined means that the action needs none or that pull
    // requests can't be read. Only null stops a merge; creating a pull request goes on without a
    // target.
    const target = isAboutPr ? await this.findMergeTarget(conversation, projectPath) : undefined;
    if (isMerge && target === null) {
      return createIpcFailure('The saved project repository is unavailable for this PR merge.');
    }

    const result = await runGitActionForProject(
      {
        operation: request.operation,
        projectPath,
        prNumber: request.prNumber,
        mergeTarget: target ?? undefined,
        expectedBranch: request.expectedBranch ?? null,
        prHeadSha: request.prHeadSha,
        projectId: conversation?.project_id,
        baseBranch: conversation?.metadata?.git?.base_branch,
        linkedPr: conversation?.metadata?.pull_request?.number,
        conversationId: conversation?.id ?? request.conversationId ?? null,
        conversationTitle: conversation?.title ?? null,
        latestUserText: request.latestUserText ?? null,
        commitMessage: request.commitMessage ?? null,
        ownFiles: request.ownFiles,
        includesUncommittedFiles: request.includesUncommittedFiles,
        isPushedNext: request.isPushedNext,
        sendsOwnCommits: request.sendsOwnCommits === true,
        isSent: (checkout) => this.isSent(checkout, conversation),
        modelSelection: conversation?.model_selection ?? request.defaultModelSelection ?? null,
      },
      this.options,
    );
    // The action hasn't started yet, because the user first has to answer a question.
    if (!result.success && QUESTION_CODES.includes(result.code ?? '')) return result;
    return this.finishRun(request, result, projectPath, conversation);
  }

  /**
   * Rebuilds the view after an action, also after a failed one, because an action may have changed
   * the checkout before it failed. A failed action causes no forced refresh and isn't pushed to
   * subscriptions; its new view only goes back in the answer. A merge doesn't let the rebuild
   * store metadata.
   */
  private async finishRun(
    request: GitActionRequest,
    result: GitActionResult,
    projectPath: string,
    previousConversation: ConversationRecord | null,
  ): Promise<GitActionAnswer> {
    const pr = result.success ? result.pr : undefined;
    // Ignores a failure to read the new state, because it doesn't change the result of the action.
    const updated = await this.buildView(request, {
      persist: request.operation !== 'merge-pr',
      forceRefresh: result.success,
      ...(pr && { knownPullRequest: pr }),
    }).catch(() => null);
    // If the rebuild worked, its conversation counts even when it is null. The earlier record is
    // used only when the rebuild failed.
    let conversation = updated ? updated.conversation : previousConversation;
    // Must come before the subscriptions are shown the result, so that they receive the
    // conversation with the pull request already stored.
    if (pr) conversation = await this.storePullRequest(request, pr, conversation, updated);
    if (result.success && updated) {
      this.show(request, projectPath, { view: updated.view, conversation });
    }
    return { ...result, ...(updated && { snapshot: updated.view }), conversation };
  }

  async subscribe(contents: Sender['contents'], request: GitActionViewRequest) {
    if (this.isDisposed) return DISPOSED;
    const subscriptionId = await this.subscriptions.open(contents, ({ send }) => {
      const subscription = new ViewSubscription(request, {
        build: (options) => this.buildView(request, options),
        // Each event carries the scope of its request, so the receiver can tell which conversation
        // and folder it belongs to.
        send: ({ view, conversation }) =>
          send({ ...view, scopeKey: scopeKey(request), conversation }),
        // If the panel's window can't be found, a function that does nothing stands in, so the
        // subscription still gets something to call when it stops listening.
        onFocus: (listener) =>
          this.options.windows.fromContents(contents.id)?.on('focus', listener) ?? (() => {}),
      });
      this.live.add(subscription);
      // Taken out of the set before it is closed, so that a later action result is not shown to a
      // closed subscription.
      return () => {
        this.live.delete(subscription);
        subscription.close();
      };
    });
    return { success: true as const, subscriptionId };
  }

  unsubscribe(subscriptionId: string): void {
    this.subscriptions.close(subscriptionId);
  }

  dispose(): void {
    // Set before the subscriptions close, because builds that are still running check this flag
    // before they store metadata.
    this.isDisposed = true;
    this.subscriptions.closeAll();
  }

  /**
   * Reads a conversation from the cloud service, or returns its last known state if the service doesn't answer in time.
   */
  private async readConversation({
    conversationId: id,
  }: GitActionViewRequest): Promise<{ conversation: ConversationRecord | null; isAway: boolean }> {
    if (!id) return { conversation: null, isAway: false };
    const read = async () => {
      const currentConversation =
        await this.options.conversations.fetchConversationForPromptContext(id);
      // Done inside the read and not after the deadline, so an answer that arrives too late still
      // counts. If it takes 5 seconds, this call returns the older record after 3, but the next
      // fallback has the newer one.
      if (currentConversation) this.known.set(id, currentConversation);
      else this.known.delete(id);
      return currentConversation;
    };
    try {
      const conversation = await withDeadline(read, SERVICE_TIMEOUT_MS, 'No answer.');
      return { conversation, isAway: false };
    } catch {
      // Reached on a timeout and also when the request itself fails. The mark tells the build that
      // the record may be outdated or missing.
      return { conversation: this.known.get(id) ?? null, isAway: true };
    }
  }

  /**
   * The common path for reads, subscriptions and refreshes after actions. A remote conversation, a
   * missing path or a disposed service gives an empty view, but the conversation is still
   * returned.
   */
  private async buildView(
    request: GitActionViewRequest,
    {
      persist = true,
      onProgress,
      ...readOptions
    }: BuildOptions & { persist?: boolean; knownPullRequest?: PullRequestInfo },
  ): Promise<GitActionViewAndConversation> {
    const { conversations, gitContextService } = this.options;
    const { conversation, isAway } = await this.readConversation(request);
    const projectPath = checkoutFor(request, conversation);
    if (this.isDisposed || isRemote(request, conversation) || !projectPath) {
      return { view: emptyView(), conversation };
    }
    await this.options.authorizeProjectRoot(projectPath);
    // Leaves out the conversation if only files have changed, because the window may already have a newer version of
    // it.
    const reportedConversation = readOptions.filesOnly ? null : conversation;
    const built = await refreshGitStatusForConversation(projectPath, conversation, {
      ...readOptions,
      gitContextService,
      conversations,
      // A function and not a value, so that disposal during the build is noticed. A record from
      // the fallback must not be the basis of a write, since the stored one may be newer.
      mayUpdateConversation: () => persist && !readOptions.filesOnly && !isAway && !this.isDisposed,
      ...(onProgress && {
        onProgress: (view) => onProgress({ view, conversation: reportedConversation }),
      }),
    });
    return readOptions.filesOnly ? { ...built, conversation: null } : built;
  }

  private isSent = (checkout: string, conversation: ConversationRecord | null) =>
    usesExternalGitHost(checkout, async () => {
      // The provider is looked up in a callback, so the cloud service is asked only if the check
      // calls for it. Without a project id, there is no provider to report.
      const id = conversation?.project_id;
      return id && (await this.options.readProjectSource(id))?.provider;
    });

  /**
   * Returns the only repository in which the conversation's pull requests may be merged, or null if it is unknown.
   * Returns undefined if the application can't read pull requests at all.
   */
  private async findMergeTarget(
    conversation: ConversationRecord | null,
    checkout: string,
  ): Promise<GitActionRunRequest['mergeTarget'] | null> {
    if (!this.options.gitContextService.pullRequests) return undefined;
    if (!conversation?.project_id) return null;
    const { project_id } = conversation;
    // A failed read counts as an unknown source, which ends in null and so blocks a merge.
    const readSource = () => this.options.readProjectSource(project_id).catch(() => null);
    let source = await readSource();
    const { repository: originRepository } = await readGitHubOrigin(checkout);
    const registeredRepository = source?.repository;
    // Without a GitHub origin there is nothing to compare, so a registered name is accepted as it
    // is. With 'a/old' registered and 'a/new' as the origin, the project is registered again.
    const isUpToDate =
      registeredRepository &&
      (!originRepository || isSameRepositoryName(registeredRepository, originRepository));
    // Skipped if the source couldn't be read, and for projects on the managed host, which need no
    // repository name here.
    if (source && source.provider !== 'vostrel' && !isUpToDate) {
      await this.options.registerProjectAnew(project_id).catch((error) => {
        console.warn(
          '[git-actions] the repository of the project could not be saved:',
          getErrorMessage(error),
        );
      });
      // Read again even if registering failed, which is only logged; the target comes from what
      // the cloud service has saved, not from the local origin.
      source = await readSource();
    }
    if (source?.provider === 'vostrel') return { managedForgeOnly: true };
    return source?.repository ? { authorizedRepository: source.repository } : null;
  }

  private async storePullRequest(
    { operation, projectPath, expectedBranch }: GitActionRequest,
    pr: PullRequestInfo,
    conversation: ConversationRecord | null,
    rebuilt: GitActionViewAndConversation | null,
  ): Promise<ConversationRecord | null> {
    // Any pull request can be merged from a panel, but only the conversation's own one may update
    // its metadata. Other actions store the pull request they return.
    if (operation === 'merge-pr' && !isConversationLinkedPullRequest(conversation, pr.number)) {
      return conversation;
    }
    const stored = conversation?.metadata?.git;
    // Used when the rebuild failed or found no git state. The order of the spread matters: stored
    // values replace the defaults above it, while folder, branch and time below replace the stored
    // ones. With the stored branch 'amber' and a pull request from 'fix', the result keeps the
    // stored repository folder but has the branch 'fix'.
    const git = rebuilt?.view.git ?? {
      mode: 'local' as const,
      repo_root: '',
      base_branch: null,
      worktree_path: null,
      ...stored,
      resolved_project_path: projectPath || stored?.resolved_project_path || '',
      branch: pr.headBranch || expectedBranch || '',
      updated_at: new Date().toISOString(),
    };
    const { conversations } = this.options;
    // The git action is already done at this point, so a failure to store its pull request must
    // not turn the answer into an error.
    return persistGitActionPullRequestMetadata(conversation, pr, git, conversations).catch(
      () => conversation,
    );
  }

  /**
   * Gives the fresh view to subscriptions at once, without each of them reading the checkout
   * again. Both the scope and the folder in which the action ran must match.
   */
  private show(
    request: GitActionViewRequest,
    projectPath: string,
    built: GitActionViewAndConversation,
  ): void {
    const scope = scopeKey(request);
    const path = keyOfPath(projectPath);
    for (const subscription of this.live) {
      const isSame =
        scopeKey(subscription.request) === scope &&
        keyOfPath(subscription.request.projectPath) === path;
      if (isSame) subscription.show(built);
    }
  }
}
