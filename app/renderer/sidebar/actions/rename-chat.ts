import type { QueryClient } from '@tanstack/react-query';
import { renameConversation } from '../../conversation/records/conversation-metadata';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { isNotFound } from '../../services/session/api-error';
import { showAlert } from '../../services/show-alert';

/** Renames a chat, and shows an error to the user if that fails. */
export async function renameChat(
  client: QueryClient,
  conversation: Conversation,
  title: string,
): Promise<void> {
  try {
    await renameConversation(client, conversation, title);
  } catch (error) {
    // Shows no error if the chat was deleted on another computer, because its row will disappear.
    if (isNotFound(error)) return;
    console.error('Failed to rename conversation:', error);
    showAlert(getFailureMessage(error, 'Failed to rename this chat. Please try again.'));
  }
}
