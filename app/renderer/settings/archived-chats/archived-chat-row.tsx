import { ArchiveRestore, LoaderCircle, MessageSquare } from 'lucide-react';
import type { CSSProperties } from 'react';
import { Button, Icon } from '../../kit';
import { preventSecondPressOnOtherElements } from '../../kit/ignore-second-press';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isOwnChat } from './archived-groups';

/**
 * A row for an archived chat. It uses the browser's tooltips, which are faster to render when there are thousands of
 * rows.
 */
export function ArchivedChatRow({
  chat,
  isRestoring,
  isDisabled,
  onRestore,
  style,
}: {
  chat: Conversation;
  isRestoring: boolean;
  isDisabled: boolean;
  onRestore(): void;
  style: CSSProperties;
}) {
  const title = chat.title?.trim() || 'Untitled chat';
  return (
    <li className="archived-chat" style={style}>
      <Icon icon={MessageSquare} />
      <span dir="auto" title={title} className="archived-chat__title">
        {title}
      </span>
      {isOwnChat(chat) ? (
        <Button
          variant="ghost"
          size="icon-sm"
          className="icon-button"
          title={isRestoring ? 'Unarchiving…' : `Unarchive ${title}`}
          aria-label={`Unarchive ${title}`}
          aria-busy={isRestoring}
          disabled={isDisabled}
          onClick={(event) => {
            // A double click must not unarchive two chats. After the first click, the next chat may be in the same
            // place.
            if (event.detail) preventSecondPressOnOtherElements(event.currentTarget, event);
            onRestore();
          }}
        >
          <Icon
            icon={isRestoring ? LoaderCircle : ArchiveRestore}
            className={isRestoring ? 'is-spinning' : undefined}
          />
        </Button>
      ) : (
        <span title="Only the host can unarchive" className="archived-chat__host">
          Host only
        </span>
      )}
    </li>
  );
}
