import {
  HostActionErrorCode,
  type HostActionRequest,
  type HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { RepositoryFailure } from 'vostrel-sidecar-runtime/repository/repository-failure';
import { hostActionErrorResponse } from 'vostrel-sidecar-runtime/services/host-action-error';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { FOLDER_GONE } from '../../../../../base/common/missing-folder-message';
import {
  findReasonCheckoutIsUnusable,
  hasImportableGitRepository,
  runWithoutGitHooks,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { toIpcFailure } from '../../../../shared/ipc-failure';
import {
  isPullRequestRead,
  withRepositoryApplicationRequest,
} from '../custody/repository-application';
import { withValidatedPersistedGitProjectBinding } from '../workspace/actions/validate-binding';
import { findCheckout } from '../workspace/worktrees/checkout';
import { getRequestingCollaborator } from './classify-operation';
import { createWorktreeOperations, type WorktreeOperationServices } from './coding-worktree';
import { ChatWithoutFolderError, CollaboratorPermissions } from './collaborator-permissions';
import type { AskHostToAllowAction } from './describe-operation';
import { fileOperations } from './file-operations';
import { createGitActionOperations, type GitActionServices } from './git-action-operations';
import { createGitOperations } from './git-operations';
import {
  getTextOrEmpty,
  type HostOperation,
  HostOperationError,
  type HostPayload,
} from './host-operation';
import { createCodeReviewOperations } from './post-code-operation';
import { verifyPullRequestDestination } from './pull-request-destination';
import { createPullRequestOperations } from './pull-request-operations';

export type HostOperationServices = GitActionServices &
  WorktreeOperationServices & {
    /**
     * Backs up the conversation's project to Vostrel Git. If the checkout has no remote for Vostrel Git, the backup
     * adds it.
     */
    backUp?: (conversationId: string) => Promise<void>;
  };

/**
 * Creates the response for a failed operation. The response is marked as retryable only if reading a pull request has
 * timed out.
 */
function createErrorResponse(request: HostActionRequest, error: unknown): HostActionResponse {
  const { DEADLINE_EXCEEDED, INTERNAL, UNSUPPORTED_ACTION } = HostActionErrorCode;
  if (error instanceof HostOperationError) {
    const { code, message, safeDetails } = error;
    return hostActionErrorResponse(request, code, message, { safeDetails });
  }
  if (isPullRequestRead(request) && error instanceof Error && error.name === 'TimeoutError') {
    const message = 'Pull request read timed out. Please retry.';
    return hostActionErrorResponse(request, DEADLINE_EXCEEDED, message, { retryable: true });
  }
  const isUnsupported = error instanceof RepositoryFailure && error.code === 'NOT_SUPPORTED';
  const code = isUnsupported ? UNSUPPORTED_ACTION : INTERNAL;
  return hostActionErrorResponse(request, code, toIpcFailure(error, getErrorMessage(error)).error);
}

/** The responses for a chat that has no folder yet, and therefore no changes. */
const NO_CHANGES = new Map<string, object>([
  ['git.diff', { diff: '', untrackedPaths: [], commitCount: 0 }],
  ['git.diff_list', { files: [], version: 'empty', commitCount: 0 }],
]);

/**
 * Replaces the texts in a collaborator's request with null. Otherwise, a commit message could be generated from texts
 * that the user hasn't seen.
 */
const WITHOUT_UNSEEN_TEXTS = { conversationTitle: null, latestUserText: null };

/**
 * Runs the operations that the cloud service requests for a conversation's checkout on this computer. Never throws, but
 * returns an error response.
 */
export class HostOperationRouter {
  private readonly operations: ReadonlyMap<string, HostOperation>;
  private readonly guests: CollaboratorPermissions;

  constructor(
    private readonly services: HostOperationServices,
    askHost?: AskHostToAllowAction,
  ) {
    this.guests = new CollaboratorPermissions(services, askHost);
    this.operations = new Map(
      Object.entries({
        ...createGitOperations(services),
        ...createGitActionOperations(services),
        ...createWorktreeOperations(services),
        ...createPullRequestOperations(services),
        ...createCodeReviewOperations(services),
        ...fileOperations,
      }),
    );
  }

  /**
   * Asks the host (the user of this computer) whether a collaborator's operation may run. Resolves to null if the
   * operation may run, and to an error response if it is refused. Returns null immediately if the host needn't be
   * asked.
   */
  admit = (
    request: HostActionRequest,
    signal: AbortSignal,
  ): Promise<HostActionResponse | null> | null => {
    if (!this.operations.has(request.operationName) || !this.guests.mayAsk(request)) return null;
    return runWithoutGitHooks(() => this.guests.ask(request, signal)).then(
      () => null,
      (error) => createErrorResponse(request, error),
    );
  };

  execute = async (request: HostActionRequest): Promise<HostActionResponse> => {
    const { actionId, conversationId, expectedRuntime, operationName, payload = {} } = request;
    const { INVALID_ARGUMENT, INVALID_PATH, UNSUPPORTED_ACTION } = HostActionErrorCode;
    const refuse = (code: HostActionErrorCode, message: string) =>
      hostActionErrorResponse(request, code, message);
    if (!conversationId.trim()) {
      const message = 'Agent host actions require a conversation execution binding.';
      return refuse(INVALID_ARGUMENT, message);
    }
    const operation = this.operations.get(operationName);
    if (!operation) {
      const name = operationName || 'unknown';
      return refuse(UNSUPPORTED_ACTION, `Unsupported host operation: ${name}.`);
    }
    const answer = (result: object): HostActionResponse => {
      const completedAt = new Date();
      const outcome = { $case: 'result' as const, result: { ...result } };
      return { actionId, expectedRuntime, completedAt, outcome };
    };
    const perform = async (): Promise<HostActionResponse> => {
      const { root, guest } = getRequestingCollaborator(request)
        ? await this.guests.open(request)
        : { root: await this.projectRootFor(request, payload), guest: undefined };
      if (!root) return refuse(INVALID_PATH, 'No project root is bound to this conversation.');
      // Only `project.ensure_coding_worktree` can run without the folder, because it creates the folder again.
      if (!isFolder(root) && operationName !== 'project.ensure_coding_worktree') {
        return refuse(INVALID_PATH, `Directory does not exist: ${root}`);
      }
      const run = async () => {
        const backUp = async () => this.services.backUp?.(conversationId);
        await verifyPullRequestDestination(root, operationName, payload, backUp);
        const visiblePayload = guest ? { ...payload, ...WITHOUT_UNSEEN_TEXTS } : payload;
        return operation({ root, payload: visiblePayload, request, guest });
      };
      const mayUseSessions = payload.repositoryClientEnabled === true;
      return answer(await withRepositoryApplicationRequest(request, mayUseSessions, run));
    };
    try {
      return await (getRequestingCollaborator(request) ? runWithoutGitHooks(perform) : perform());
    } catch (error) {
      const emptyResult = error instanceof ChatWithoutFolderError && NO_CHANGES.get(operationName);
      return emptyResult ? answer(emptyResult) : createErrorResponse(request, error);
    }
  };

  /** Returns the folder in which the conversation works on this computer, or null if there is none. */
  folderOf = async (conversationId: string): Promise<string | null> =>
    this.services.folders.find(conversationId) ?? this.findStoredFolder(conversationId);

  private async projectRootFor(
    request: HostActionRequest,
    payload: HostPayload,
  ): Promise<string | null> {
    const { conversationId, operationName } = request;
    if (operationName === 'project.provision_worktree')
      return getTextOrEmpty(payload, 'projectPath') || null;
    const root = await this.folderOf(conversationId);
    if (root && isPullRequestRead(request) && findReasonCheckoutIsUnusable(root)) {
      const projectFolder = await this.findProjectFolder(conversationId);
      if (projectFolder) return projectFolder;
      throw new HostOperationError(HostActionErrorCode.INVALID_PATH, FOLDER_GONE);
    }
    const requestedPath = getTextOrEmpty(payload, 'workspacePath');
    if (!root || !requestedPath) return root;
    const checkout = await findCheckout(root, requestedPath);
    return checkout.path;
  }

  private async findProjectFolder(conversationId: string): Promise<string | null> {
    const { authorizeProjectRoot, conversations } = this.services;
    const conversation = await conversations.fetchConversationForPromptContext(conversationId);
    const projectFolder = conversation?.metadata?.git?.repo_root;
    if (!projectFolder || !isFolder(projectFolder)) return null;
    return (await authorizeProjectRoot(projectFolder)) ? projectFolder : null;
  }

  /**
   * Returns the folder that the cloud service has stored for a conversation. Returns null if this computer doesn't
   * trust the folder, or if the folder no longer belongs to the project.
   */
  private async findStoredFolder(conversationId: string): Promise<string | null> {
    const { authorizeProjectRoot, conversations, folders, getAllowedProjectRoots } = this.services;
    const conversation = await conversations
      .fetchConversationForPromptContext(conversationId)
      .catch(() => null);
    if (!conversation) return null;
    const git = conversation.metadata?.git;
    const projectFolder = git ? git.repo_root : conversation.host_runtime?.workspace_path;
    // Checks the folder before git runs in it, because another folder may have taken the place of the trusted one.
    const isTrusted =
      projectFolder && isFolder(projectFolder) && (await authorizeProjectRoot(projectFolder));
    if (!git) {
      if (!isTrusted) return null;
      folders.bind(conversationId, projectFolder);
      return projectFolder;
    }

    const roots = getAllowedProjectRoots();
    const validation = await withValidatedPersistedGitProjectBinding(git, roots, async () => {});
    if (validation.success) {
      folders.bind(conversationId, validation.projectPath);
      return validation.projectPath;
    }
    // Returns the path of a missing worktree as well, because some operations can restore the worktree or don't need
    // it.
    if (validation.code === 'WORKTREE_MISSING') return git.resolved_project_path;
    // Throws an error with the reason if git can't use the repository.
    if (isTrusted) await hasImportableGitRepository(projectFolder);
    return null;
  }
}
