import { scheduleUndoableAction } from '../../services/action-snackbar';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { failureText } from '../../services/cloud/errors/failure-text';
import { archiveConversationWithBrowser } from '../../services/placement/close-browser';
import { showAlert } from '../../services/show-alert';
import { askToArchive, type Confirm } from './ask-to-archive';

const NOT_ARCHIVED = 'Failed to archive this chat. Please try again.';

/** For a moment it can be taken back, and later the chat is among the archived ones. */
export async function archiveChat(
  { id, title }: Pick<Conversation, 'id' | 'title'>,
  confirm: Confirm,
  onArchived: () => void | Promise<void>,
): Promise<void> {
  if (!(await askToArchive([{ id }], confirm))) return;
  scheduleUndoableAction(`Archiving chat “${title || 'New chat'}”…`, async () => {
    try {
      await archiveConversationWithBrowser(id);
      await onArchived();
    } catch (error) {
      console.error(NOT_ARCHIVED, error);
      showAlert(failureText(error, NOT_ARCHIVED));
    }
  });
}
