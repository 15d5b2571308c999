/*
 * Combines the chat, its prompt preview and its attention marker into the content of one row.
 * `getChatRowText` decides on the texts and on whether the row looks busy, and the status icon
 * follows that decision rather than `isBusy`, so that text and icon agree. The caller can replace
 * the title with an input field, while status and preview stay.
 */
import type { ReactNode } from 'react';
import { usePromptPreview } from '../../conversation/prompt-preview';
import { BusyRing } from '../../identity/busy-ring';
import { chatStatusIcon } from '../../identity/chat-status-icon';
import { classNames, Icon } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { needsAttention } from '../attention/conversation-attention';
import { useConversationAttention } from '../attention/use-conversation-attention';
import { getChatRowText } from './row-text';

/** The content of a chat's row: title, status and last prompt. */
export function ConversationRowLabel({
  conversation,
  isBusy,
  awaitsPermission,
  onTitleDoubleClick,
  titleField,
}: {
  conversation: Conversation;
  isBusy: boolean;
  awaitsPermission: boolean;
  onTitleDoubleClick?(): void;
  /** The input field that replaces the title while the chat is renamed. */
  titleField?: ReactNode;
}) {
  const promptPreview = usePromptPreview(conversation.id, conversation.title);
  const attention = useConversationAttention(conversation.id);
  // Any attention counts here, even one that `needsAttention` rejects below. Such an attention
  // still turns off the busy state, although the row shows no dot for it.
  const { title, preview, isGeneratingTitle, showsBusy } = getChatRowText(
    conversation,
    promptPreview,
    {
      isBusy,
      awaitsPermission,
      hasAttention: attention !== undefined,
    },
  );
  // The chat is passed as an unshared one that the user hosts, so sharing and role don't affect
  // the icon in the row. The tooltip passes the chat unchanged, so its status can differ.
  const status = chatStatusIcon(
    { ...conversation, is_shared: false, access_role: 'host' },
    showsBusy,
  );
  // An attention that passes replaces the icon with a dot, and its label takes precedence over
  // 'Generating title' and the status label.
  const waiting = attention && needsAttention(attention) ? attention : null;
  // A status without an icon is drawn as a ring.
  const statusIcon = status.icon ? <Icon icon={status.icon} size={14} /> : <BusyRing />;
  return (
    <>
      {titleField ?? (
        // biome-ignore lint/a11y/noStaticElementInteractions: keyboard users rename the chat through the row's menu
        <span
          dir="auto"
          className={classNames('u-nav-row__title', onTitleDoubleClick && 'is-renamable')}
          onDoubleClick={
            onTitleDoubleClick &&
            ((event) => {
              event.preventDefault();
              onTitleDoubleClick();
            })
          }
        >
          {title}
        </span>
      )}
      <span
        role="img"
        aria-label={waiting?.label ?? (isGeneratingTitle ? 'Generating title' : status.label)}
        className={`chat-status chat-status--${status.tone}`}
      >
        {waiting ? <span className={`attention-dot attention-dot--${waiting.tone}`} /> : statusIcon}
      </span>
      <span dir="auto" className="u-nav-row__preview">
        {preview}
      </span>
    </>
  );
}
