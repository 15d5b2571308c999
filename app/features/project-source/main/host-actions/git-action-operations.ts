/*
 * Serves git panel requests from another computer by working on the checkout on this one. One
 * operation rebuilds the panel's view; the other turns an unchecked payload into a known git
 * action, runs it and, if the result carries a pull request, writes that into the conversation's
 * record. Both find the conversation through the id in the request, and both can return its record
 * next to the result, so that the panel needn't fetch it separately.
 */
import type { ConversationRecord } from '../../contract/conversation-record';
import type { GitOperation, UserFilesDecision } from '../../contract/git-actions';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { persistGitActionPullRequestMetadata } from '../workspace/actions/conversation-metadata';
import { refreshGitStatusForConversation } from '../workspace/actions/git-action-view-storage';
import { isConversationLinkedPullRequest } from '../workspace/actions/pull-request-metadata';
import {
  type GitActionRunServices,
  runGitActionForProject,
} from '../workspace/actions/run-git-action';
import type { ConversationGitCalls } from '../workspace/git-context';
import { createCheckoutChangeNotifier } from './checkout-change-notifier';
import { getTextOrEmpty, type HostOperation } from './host-operation';
import {
  type PullRequestOperationServices,
  parseMergeAuthorization,
} from './pull-request-operations';

export interface GitActionServices extends GitActionRunServices {
  conversations: ConversationGitCalls;
  isSent: PullRequestOperationServices['isSent'];
}

/**
 * The values that a payload may name as its operation. Anything else is rejected before git work
 * starts.
 */
const GIT_ACTIONS = [
  'commit',
  'commit-staged',
  'push',
  'push-base',
  'create-pr',
  'merge-pr',
  'leave-taken-back',
] as const;

/**
 * Stores the pull request of a finished action in the conversation's record, and returns that record. Returns null if
 * nothing was stored.
 */
export async function storePullRequest(
  root: string,
  conversationId: string,
  operation: GitOperation,
  pr: PullRequestInfo,
  calls: ConversationGitCalls,
): Promise<ConversationRecord | null> {
  const conversation = await calls.fetchConversationForPromptContext(conversationId);
  // A merge must concern the pull request linked to the conversation, while other operations skip
  // this check. For example, merging #12 from a conversation linked to #9 leaves the record as it
  // was.
  const isLinked =
    operation !== 'merge-pr' || isConversationLinkedPullRequest(conversation, pr.number);
  if (!conversation || !isLinked) return null;
  const stored = conversation.metadata?.git;
  // Keeps the other stored fields, but points the path to the folder in which the action ran. An
  // empty head branch leaves the stored branch name in place. If the conversation has no git data,
  // none is made up here, and null is passed on below.
  const git = stored && {
    ...stored,
    resolved_project_path: root,
    branch: pr.headBranch || stored.branch,
  };
  return persistGitActionPullRequestMetadata(conversation, pr, git ?? null, calls);
}

/**
 * Creates the operations for a git panel on another computer. The panel belongs to a conversation whose checkout is on
 * this computer.
 */
export function createGitActionOperations(
  services: GitActionServices,
): Record<string, HostOperation> {
  const { conversations } = services;
  // Created once, so all requests for the view go through the same notifier.
  const followCheckout = createCheckoutChangeNotifier(conversations);
  return {
    'git.action_view': async ({ root, request }) => {
      // Must finish before the conversation is fetched, so that the view is built from a record
      // read after the notifier's work.
      await followCheckout(request.conversationId, root);
      const conversation = await conversations.fetchConversationForPromptContext(
        request.conversationId,
      );
      // Comes after the spread, so it wins over a value of the same name in the services.
      const options = { ...services, forceRefresh: true };
      const built = await refreshGitStatusForConversation(root, conversation, options);
      return { success: true, snapshot: built.view, conversation: built.conversation };
    },
    'git.action': async ({ root, payload, request, guest }) => {
      const operation = GIT_ACTIONS.find((known) => known === payload.operation);
      if (!operation) throw new Error('Git action operation is required.');
      // Only these three operations need the project, base branch and linked pull request from the
      // record. For the others, such as a commit, the fetch is skipped and those three fields are
      // undefined.
      const isAboutBase = ['push-base', 'create-pr', 'merge-pr'].includes(operation);
      const conversation = isAboutBase
        ? await conversations.fetchConversationForPromptContext(request.conversationId)
        : null;
      const result = await runGitActionForProject(
        {
          operation,
          projectPath: root,
          projectId: conversation?.project_id,
          baseBranch: conversation?.metadata?.git?.base_branch,
          linkedPr: conversation?.metadata?.pull_request?.number,
          expectedBranch: getTextOrEmpty(payload, 'expectedBranch') || null,
          conversationId: request.conversationId,
          conversationTitle: getTextOrEmpty(payload, 'conversationTitle') || null,
          latestUserText: getTextOrEmpty(payload, 'latestUserText') || null,
          commitMessage: getTextOrEmpty(payload, 'commitMessage') || null,
          ownFiles: payload.ownFiles as UserFilesDecision | undefined,
          includesUncommittedFiles: payload.includesUncommittedFiles as boolean | undefined,
          isPushedNext: payload.isPushedNext === true,
          sendsOwnCommits: payload.sendsOwnCommits === true,
          isSent: (checkout) => services.isSent(checkout, request.conversationId),
          modelSelection: (payload.modelSelection as ConversationRecord['model_selection']) ?? null,
          prNumber: payload.prNumber,
          prHeadSha: getTextOrEmpty(payload, 'prHeadSha') || null,
          mergeTarget: parseMergeAuthorization(payload),
          guest,
        },
        services,
      );
      if (!result.success || !result.pr) return result;
      // The action has succeeded, so a failure to store its result is ignored.
      const updatedConversation = await storePullRequest(
        root,
        request.conversationId,
        operation,
        result.pr,
        conversations,
      ).catch(() => null);
      // Without a stored record, the result has no conversation field added, so the caller can
      // tell that nothing new was saved.
      return updatedConversation ? { ...result, conversation: updatedConversation } : result;
    },
  };
}
