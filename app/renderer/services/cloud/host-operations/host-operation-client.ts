import { conversationRequests } from '../conversations/conversation-requests';
import { gitChanges } from './git-changes';
import { gitViews } from './git-views';
import { hostFiles } from './host-files';
import { runHostOperation } from './run-host-operation';

/** Asks the host's computer to create the worktree for a collaborator's chat. */
async function provisionOwnerHostedWorkspace(conversationId: string) {
  const outcome = await runHostOperation(conversationId, {
    name: 'project.provision_worktree',
    // This ID is the same for each attempt, so that the host creates only one worktree for the chat.
    actionId: `provision-worktree-${conversationId}`,
    fallback: 'The host could not prepare the workspace.',
  });
  if ('error' in outcome) {
    return {
      success: false as const,
      error: 'Workspace setup failed. Retry to prepare this conversation workspace.',
      conversation: outcome.conversation ?? null,
    };
  }
  const conversation = await conversationRequests.getConversation(conversationId).catch(() => null);
  return { success: true as const, conversation };
}

/** Reads and changes the files of chats whose host is another computer. */
export const hostOperationClient = {
  ...gitViews,
  ...gitChanges,
  ...hostFiles,
  provisionOwnerHostedWorkspace,
};
