import { isChatWorktree, withProjectGitLock } from '../../../../../../base/node/git';
import type {
  ConversationMoveRequest,
  ConversationMoveResult,
  ConversationWorktreeMoveRequest,
} from '../../../contract/branches';
import type { ConversationFolders } from '../conversation-folders';
import {
  buildLocalContext,
  type ConversationGitCalls,
  fetchConversationForWorktreeReconciliation,
  persistConversationGitMetadata,
} from '../git-context';
import { validateRegisteredProject } from '../validate-project';
import { activateConversationWorktree } from './activate-worktree';
import { assignWorktreeToConversation, type WorktreeAssignmentStore } from './bind-worktree';
import { rememberLeftCheckout } from './checkout-history';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';
import { findWorktreeOfBranch } from './prepare-workspace';

export interface MoveServices extends WorktreeServices {
  conversations: ConversationGitCalls;
  folders: ConversationFolders;
}

const checkRequest = ({ conversationId, projectPath }: ConversationMoveRequest): void => {
  if (!conversationId) throw new Error('conversationId is required');
  if (!projectPath) throw new Error('projectPath is required');
};

const createBinding = (
  conversationId: string,
  { conversations, folders }: MoveServices,
): WorktreeAssignmentStore => ({
  async persist(context) {
    // Binds the new folder to the conversation before the cloud service stores the folder. As soon as it is stored, the
    // window may request the folder's browser tabs.
    folders.bind(conversationId, context.resolvedProjectPath);
    try {
      const previousConversation =
        await conversations.fetchConversationForPromptContext(conversationId);
      const previousBranch = previousConversation?.metadata?.git?.branch;
      const hasLeftBranch = previousConversation !== null && previousBranch !== context.branch;
      const worktrees = hasLeftBranch ? rememberLeftCheckout(previousConversation) : null;
      const history = worktrees ? { worktrees, pull_request: null } : {};
      return await persistConversationGitMetadata(conversations, conversationId, context, history);
    } catch (error) {
      folders.forget(conversationId);
      throw error;
    }
  },
  async readBack() {
    const conversation = await fetchConversationForWorktreeReconciliation(
      conversations,
      conversationId,
    );
    const { metadata, host_runtime } = conversation;
    const folder = metadata?.git?.resolved_project_path ?? host_runtime?.workspace_path;
    if (folder) folders.bind(conversationId, folder);
    return conversation;
  },
});

/**
 * Moves a conversation to a new worktree with a copy of the project folder's state. If `branch` has a worktree whose
 * folder is missing, restores that worktree instead.
 */
export async function moveConversationToWorktree(
  request: ConversationWorktreeMoveRequest,
  services: MoveServices,
): Promise<ConversationMoveResult> {
  checkRequest(request);
  const { conversationId, projectPath, baseBranch, branch } = request;
  const binding = createBinding(conversationId, services);
  if (!request.repair) {
    const activation = { projectPath, trunk: baseBranch, carryFrom: projectPath };
    const moved = await activateConversationWorktree(activation, { ...services, ...binding });
    return { success: true, ...moved };
  }
  const project = validateRegisteredProject(projectPath, services.isProjectRootRegistered);
  if (!project.success) return project;
  // Looks for the worktree again. Its folder may have returned, for example with a disk that was reconnected.
  const existingWorktree = await findWorktreeOfBranch(project.resolved, branch);
  if (existingWorktree && isChatWorktree(existingWorktree.resolvedProjectPath)) {
    await services.registerProjectRoot(existingWorktree.resolvedProjectPath);
    const context = { ...existingWorktree, baseBranch: baseBranch ?? existingWorktree.baseBranch };
    return { success: true, context, conversation: await binding.persist(context) };
  }
  const creation = await createOrRepairWorktree(
    {
      originalProjectPath: projectPath,
      requestedBranch: branch,
      baseBranch,
      createBranch: false,
    },
    services,
  );
  if (!creation.success) return creation;
  return { success: true, ...(await assignWorktreeToConversation(creation, binding)) };
}

/** Moves a conversation to the project folder. Its worktree is kept with all changes. */
export async function moveConversationToLocal(
  request: ConversationMoveRequest,
  services: MoveServices,
): Promise<ConversationMoveResult> {
  checkRequest(request);
  return withProjectGitLock(request.projectPath, async () => {
    const project = validateRegisteredProject(
      request.projectPath,
      services.isProjectRootRegistered,
    );
    if (!project.success) return project;
    const context = await buildLocalContext(project.resolved);
    await services.registerProjectRoot(context.resolvedProjectPath);
    const binding = createBinding(request.conversationId, services);
    const conversation = await binding.persist(context).catch(async (error) => {
      // Asks the cloud service which folder the conversation uses now. Failures are ignored.
      await binding.readBack().catch(() => {});
      throw error;
    });
    return { success: true, context, conversation };
  });
}
