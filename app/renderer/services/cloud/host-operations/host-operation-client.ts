import { conversationRequests } from '../conversations/conversation-requests';
import { gitChanges } from './git-changes';
import { gitViews } from './git-views';
import { hostFiles } from './host-files';
import { runHostOperation } from './run-host-operation';

/** Lets the host's desktop make the folder in which a member's conversation works. */
async function provisionOwnerHostedWorkspace(conversationId: string) {
  const outcome = await runHostOperation(conversationId, {
    name: 'project.provision_worktree',
    // The same for each attempt: there is one folder to a conversation.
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

/** Works on the files of a conversation whose host is another computer. */
export const hostOperationClient = {
  ...gitViews,
  ...gitChanges,
  ...hostFiles,
  provisionOwnerHostedWorkspace,
};
