/*
 * Renders one chat as a list item with the host's avatar, a main button that opens the chat, and a
 * menu button. The state comes in through props such as `isEditing` and `isMenuOpen`, and the
 * user's actions go out through `handlers` with the chat or its ID. While `isEditing` is true, a
 * title field replaces the main button and its tooltip, and the menu button is not rendered.
 * `memo` compares each prop by identity, so a new `conversation` object with equal fields still
 * renders the row again.
 */
import { Ellipsis } from 'lucide-react';
import { memo } from 'react';
import { ChatTitleField } from '../../conversation/records/chat-title-field';
import { Button, classNames, Icon } from '../../kit';
import { preventSecondPressOnOtherElements } from '../../kit/ignore-second-press';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { useIsChatOrProjectBeingRemoved } from '../../services/pending-removals';
import { useAuth } from '../../services/session/auth-provider';
import { canManageChat } from './can-manage-chat';
import { getChatHost } from './chat-host';
import { ConversationHostAvatar } from './conversation-host-avatar';
import { ConversationRowLabel } from './conversation-row-label';
import { ConversationSummaryTooltip } from './conversation-summary-tooltip';
import './rows.css';

/**
 * The functions that all rows share. Pass the same functions for each render, because new ones would render all rows
 * again.
 */
export interface ConversationRowHandlers {
  /**
   * Called by both the main button and the avatar, also when the chat is already the active one.
   */
  onSelect(conversation: Conversation): void;
  /**
   * Called each time the pointer enters the main button or the button gets the focus, so it can
   * run many times for the same chat. The active chat is skipped.
   */
  onPrefetch(conversationId: string): void;
  onOpenChanges(conversation: Conversation): void;
  /**
   * `anchor` is the “More options” button itself, taken from the event's `currentTarget`, so a
   * click on the icon inside it still gives the button.
   */
  onToggleMenu(conversation: Conversation, anchor: HTMLElement): void;
  /**
   * Called after a double click on the title, but only if `canManageChat` allows it. Otherwise the
   * label gets no double-click handler.
   */
  onStartRename(conversation: Conversation): void;
  onRename(conversation: Conversation, title: string): void;
  /**
   * Takes no chat, because `useChatRowHandlers` keeps a single renamed ID and just clears it.
   */
  onEndRename(): void;
}

export interface ConversationRowProps {
  conversation: Conversation;
  /**
   * Only passed on to the tooltip, so it has no effect while the title is being edited.
   */
  projectName: string | null;
  isActive: boolean;
  isBusy: boolean;
  /** Whether an agent is waiting for a user to grant a permission, possibly on another computer. */
  awaitsPermission: boolean;
  isEditing: boolean;
  isMenuOpen: boolean;
  handlers: ConversationRowHandlers;
  /**
   * The distance from the top of the list in pixels. React adds the unit, so 88 becomes `top:
   * 88px`.
   */
  top: number;
}

/** The row of a chat in the sidebar. */
export const SidebarConversationRow = memo(function SidebarConversationRow({
  conversation,
  projectName,
  isActive,
  isBusy,
  awaitsPermission,
  isEditing,
  isMenuOpen,
  handlers,
  top,
}: ConversationRowProps) {
  // `title` can be empty. The label of the title field then falls back to “Rename chat”.
  const { id, title } = conversation;
  return (
    <li
      data-conversation-id={id}
      className={classNames(
        'sidebar-row',
        isMenuOpen && 'is-menu-open',
        useIsChatOrProjectBeingRemoved(id) && 'is-dimmed',
      )}
      style={{ top }}
    >
      <div
        className={classNames(
          'u-nav-row u-nav-row--chat',
          isActive && 'is-active',
          isEditing && 'is-renaming',
        )}
      >
        <HostMark conversation={conversation} onSelect={handlers.onSelect} />
        {isEditing ? (
          <div className="u-nav-row__main">
            <ConversationRowLabel
              conversation={conversation}
              isBusy={isBusy}
              awaitsPermission={awaitsPermission}
              titleField={
                <ChatTitleField
                  conversation={conversation}
                  label={`Rename ${title || 'chat'}`}
                  className="u-nav-row__input"
                  onRename={(newTitle) => handlers.onRename(conversation, newTitle)}
                  onEnd={handlers.onEndRename}
                />
              }
            />
          </div>
        ) : (
          <ConversationSummaryTooltip
            conversation={conversation}
            isBusy={isBusy}
            projectName={projectName}
            onOpenChanges={handlers.onOpenChanges}
          >
            <button
              type="button"
              aria-current={isActive ? 'page' : undefined}
              className="u-nav-row__main"
              onClick={(event) => {
                // The chat's message field now has the focus, so a second press of Enter could send the draft. Ignore
                // it.
                preventSecondPressOnOtherElements(event.currentTarget, event);
                // The click that led here is passed to `preventSecondPressOnOtherElements` first,
                // so that the guard is in place before the selection can move the focus.
                handlers.onSelect(conversation);
              }}
              onPointerEnter={() => isActive || handlers.onPrefetch(id)}
              onFocus={() => isActive || handlers.onPrefetch(id)}
            >
              <ConversationRowLabel
                conversation={conversation}
                isBusy={isBusy}
                awaitsPermission={awaitsPermission}
                onTitleDoubleClick={
                  canManageChat(conversation)
                    ? () => handlers.onStartRename(conversation)
                    : undefined
                }
              />
            </button>
          </ConversationSummaryTooltip>
        )}
        {!isEditing && (
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label="More options"
            aria-haspopup="menu"
            aria-expanded={isMenuOpen}
            className="icon-button u-nav-row__more"
            onClick={({ currentTarget }) => handlers.onToggleMenu(conversation, currentTarget)}
          >
            <Icon icon={Ellipsis} />
          </Button>
        )}
      </div>
    </li>
  );
});

/** The avatar of the person who hosts a chat. Clicking it opens the chat. */
function HostMark({
  conversation,
  onSelect,
}: {
  conversation: Conversation;
  onSelect(conversation: Conversation): void;
}) {
  const { user } = useAuth();
  // `user_id` wins over the ID in `host_profile`, which is only read if `user_id` is null or
  // undefined.
  const { id, user_id, host_profile } = conversation;
  return (
    <ConversationHostAvatar
      owner={getChatHost(conversation, user)}
      conversationId={id}
      hostUserId={user_id ?? host_profile?.user_id ?? ''}
      viewerUserId={user?.id ?? ''}
      onClick={() => onSelect(conversation)}
    />
  );
}
