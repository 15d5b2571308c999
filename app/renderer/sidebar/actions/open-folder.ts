import { getErrorMessage } from '../../../../base/common/message-of';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import {
  conversationWorkspacePath,
  remoteHostConversationId,
} from '../../services/placement/conversation-placement';
import { platformService } from '../../services/platform/platform-service';
import { showAlert } from '../../services/show-alert';

/** Opens a folder in the system's file manager. */
export async function openFolder(path: string | null | undefined): Promise<void> {
  if (!path) return;
  try {
    const answer = await platformService.openFinderAtPath(path);
    if (!answer.success) showAlert(answer.error);
  } catch (error) {
    console.error('Failed to open a folder:', error);
    showAlert(getErrorMessage(error));
  }
}

/** Returns the folder in which a chat's agents work, or null if it is on another computer. */
export const getChatFolder = (
  conversation: Conversation,
  project: Project | null | undefined,
): string | null =>
  remoteHostConversationId(conversation) === null
    ? conversationWorkspacePath(
        conversation,
        project?.id === conversation.project_id ? project : null,
      )
    : null;
