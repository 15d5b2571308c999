/*
 * Renders one group of archived chats as a collapsible section: a header that toggles it, a button
 * that unarchives in bulk, and the rows of chats while it is open. The component keeps no state.
 * Whether it is open, which chats are being unarchived and whether unarchiving is blocked come in
 * as props, and clicks go out through onToggle and onRestore. The header button and the rows share
 * onRestore, a row passing an array with just its own chat.
 */
import { ChevronRight, Folder, FolderOpen, LoaderCircle, MessagesSquare } from 'lucide-react';
import { Button, Icon, OverflowTooltip } from '../../kit';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { ArchivedChatList } from './archived-chat-list';
import { ArchivedChatRow } from './archived-chat-row';
import { type ArchivedGroup, formatChatCount } from './archived-groups';

export function ArchivedChatGroup({
  group: { projectId, name, chats, restorableChats },
  isOpen,
  onToggle,
  restoringIds,
  isRestoreDisabled,
  onRestore,
}: {
  group: ArchivedGroup;
  isOpen: boolean;
  onToggle(): void;
  restoringIds: ReadonlySet<string>;
  isRestoreDisabled: boolean;
  onRestore(chats: readonly Conversation[]): void;
}) {
  // Used only if the group has a project. A null projectId gets the messages icon, open or not.
  const folder = isOpen ? FolderOpen : Folder;
  // One matching chat is enough, so unarchiving a single row also switches the header button to
  // its busy state.
  const isRestoring = restorableChats.some(({ id }) => restoringIds.has(id));
  // restorableChats is a subset of chats, so equal lengths mean that the user hosts them all. With
  // 5 chats, 3 of them their own, the label is "Unarchive my chats".
  const restoreLabel =
    restorableChats.length === chats.length ? 'Unarchive all' : 'Unarchive my chats';
  return (
    <section aria-label={name} className="archived-group">
      <header>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-label={`${isOpen ? 'Collapse' : 'Expand'} ${name}`}
          className="archived-group__toggle"
          onClick={onToggle}
        >
          <Icon icon={ChevronRight} size={14} className="archived-group__arrow" />
          <Icon icon={projectId ? folder : MessagesSquare} />
          <OverflowTooltip label={name} className="archived-group__name">
            {name}
          </OverflowTooltip>
          <span
            role="img"
            aria-label={formatChatCount(chats.length, 'archived ')}
            className="archived-group__count tabular-figures"
          >
            {chats.length}
          </span>
        </button>
        {restorableChats.length > 0 && (
          <Button
            variant="outline"
            size="sm"
            aria-label={`${restoreLabel}${restoreLabel === 'Unarchive all' ? ' chats' : ''} in ${name}`}
            disabled={isRestoreDisabled}
            onClick={() => onRestore(restorableChats)}
          >
            {isRestoring && <Icon icon={LoaderCircle} size={14} className="is-spinning" />}
            {isRestoring ? 'Unarchiving…' : restoreLabel}
          </Button>
        )}
      </header>
      {isOpen && (
        <ArchivedChatList count={chats.length}>
          {(index, style) => {
            // An index outside the array gives undefined, and then no row is rendered.
            const chat = chats[index];
            return (
              chat && (
                <ArchivedChatRow
                  key={chat.id}
                  chat={chat}
                  style={style}
                  isRestoring={restoringIds.has(chat.id)}
                  isDisabled={isRestoreDisabled}
                  onRestore={() => onRestore([chat])}
                />
              )
            );
          }}
        </ArchivedChatList>
      )}
    </section>
  );
}
