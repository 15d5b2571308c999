/*
 * Archives a chat in two stages: consent is obtained first, then the removal is scheduled, and its
 * callback does the work later. The consent is carried into the callback, which compares it with
 * the state of the chat at that time.
 */
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { scheduleRemoval } from '../../services/pending-removals';
import { archiveConversationAndStopPreview } from '../../services/placement/close-browser';
import { showAlert } from '../../services/show-alert';
import { askForArchiveConsent, type Confirm, isArchivingCoveredByConsent } from './ask-to-archive';

const NOT_ARCHIVED = 'Failed to archive this chat. Please try again.';

/**
 * Archives a chat after a short time in which the user can undo it. Asks first if an agent may be working in the chat.
 */
export async function archiveChat(
  { id, title }: Pick<Conversation, 'id' | 'title'>,
  confirm: Confirm,
  onArchived: () => void | Promise<void>,
): Promise<void> {
  const consent = await askForArchiveConsent([{ id }], confirm);
  if (!consent) return;
  const name = title || 'New chat';
  scheduleRemoval([id], `Archiving chat “${name}”…`, async () => {
    try {
      // An agent may have started during the delay. If the user has already agreed to stop agents,
      // this passes without another request.
      const isStillAllowed = await isArchivingCoveredByConsent(consent, id);
      if (!isStillAllowed) {
        return showAlert(
          `“${name}” wasn’t archived\nAn agent has started working in this chat. Archive the chat again to stop the agent.`,
        );
      }
      await archiveConversationAndStopPreview(id);
      // Awaited inside the `try`, so that a rejection is reported here too.
      await onArchived();
    } catch (error) {
      console.error(NOT_ARCHIVED, error);
      showAlert(getFailureMessage(error, NOT_ARCHIVED));
    }
  });
}
