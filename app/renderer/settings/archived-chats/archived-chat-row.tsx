import { ArchiveRestore, LoaderCircle, MessageSquare } from 'lucide-react';
import type { CSSProperties } from 'react';
import { Button, Icon, OverflowTooltip, ShortcutTooltip } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isOwnChat } from './archived-groups';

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
      <OverflowTooltip label={title} className="archived-chat__title">
        {title}
      </OverflowTooltip>
      {isOwnChat(chat) ? (
        <ShortcutTooltip label={isRestoring ? 'Unarchiving…' : `Unarchive ${title}`}>
          <Button
            variant="ghost"
            size="icon-sm"
            className="icon-button"
            aria-label={`Unarchive ${title}`}
            aria-busy={isRestoring}
            disabled={isDisabled}
            onClick={onRestore}
          >
            <Icon
              icon={isRestoring ? LoaderCircle : ArchiveRestore}
              className={isRestoring ? 'is-spinning' : undefined}
            />
          </Button>
        </ShortcutTooltip>
      ) : (
        <ShortcutTooltip label="Only the host can unarchive">
          <span className="archived-chat__host">Host only</span>
        </ShortcutTooltip>
      )}
    </li>
  );
}
