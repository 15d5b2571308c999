/*
 * Draws the header above a chat: the title with its menu on one side, and participants, search,
 * sharing and publishing on the other. AppTopBar derives the share target and the compact state,
 * then passes the chat callbacks on to Breadcrumb untouched. Breadcrumb decides from the chat's
 * role, lineage and status which actions to offer, and holds the one piece of local state, which
 * is whether the title is being renamed. Changes to the chat itself are left to the callbacks, and
 * their results come back as new props.
 */
import {
  Archive,
  ArchiveRestore,
  Ellipsis,
  FolderOpen,
  PenLine,
  Search,
  SquarePen,
  Trash2,
} from 'lucide-react';
import { type ReactNode, type RefObject, useRef, useState } from 'react';
import { ChatTitleField } from '../../conversation/records/chat-title-field';
import {
  Button,
  classNames,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  type IconGlyph,
  OverflowTooltip,
  ShortcutTooltip,
} from '../../kit';
import type { Publishing } from '../../rail/publishing/publishing-context';
import {
  type Conversation,
  isSubagentConversation,
} from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import { getChatFolder, openFolder } from '../../sidebar/actions/open-folder';
import { CollaboratorAvatarStack } from './collaborator-avatar-stack';
import { HeaderActions } from './header-actions';
import { findShareTarget } from './share-button';
import { useCompactHeader } from './use-compact-header';
import './app-top-bar.css';

export interface AppTopBarProps {
  /** The chat's title. Empty until the chat is loaded. */
  conversationTitle: string;
  /** Whether the title may still change, because the chat is being created. */
  isConversationTitleTemporary: boolean;
  /** Null for a new chat, and until the chat is loaded. */
  conversation: Conversation | null;
  /**
   * Placed before the title.
   */
  leadingSlot?: ReactNode;
  /**
   * Placed last, after the share and publish buttons.
   */
  trailingSlot?: ReactNode;
  onNewConversation(): void;
  /**
   * Gets the title as it was typed. The tests expect ' Taxes ' to arrive with its spaces, so an
   * implementation that wants it trimmed has to do so itself.
   */
  onRenameSubmit(title: string): void;
  onArchiveConversation(): void;
  onUnarchiveConversation(): void;
  onDeleteConversation(): void;
  /** Opens "Find in chat". Only set on pages with a chat. */
  onOpenSearch?(): void;
  /**
   * The project is the one that the window shows, which may differ from the chat's own. It is
   * compared with the chat's project_id before anything is offered for sharing.
   */
  shareProps: { project: Project | null; onMutated(): void };
  publishing: Publishing;
}

/**
 * An entry of the chat menu. The label also serves as the React key, so two entries in the menu
 * must not have the same one.
 */
interface ChatAction {
  label: string;
  icon: IconGlyph;
  run(): void;
  /**
   * Gives the entry the destructive look. It does not add a confirmation here.
   */
  isFinal?: boolean;
}

/**
 * Tells whether the user may rename, archive or remove the chat. A missing access role counts as
 * ownership, because just 'collaborator' is ruled out. A new chat (null) and a subagent's chat
 * can't be managed.
 */
const canManageChat = (conversation: Conversation | null): boolean =>
  conversation !== null &&
  conversation.access_role !== 'collaborator' &&
  !isSubagentConversation(conversation);

/** The bar above a chat, with its title, actions and participants. */
export function AppTopBar({
  conversationTitle,
  isConversationTitleTemporary,
  conversation,
  leadingSlot,
  trailingSlot,
  onOpenSearch,
  shareProps,
  publishing,
  ...actions
}: AppTopBarProps) {
  // Null if there is nothing to share, for example while the window shows project p2 and the chat
  // belongs to p1.
  const shared = findShareTarget(conversation, shareProps.project);
  // The hook learns whether there is a share or publish action, since the compact menu has items
  // in just these two cases. The ref that it returns has to reach the breadcrumb's element, which
  // is why it is passed down.
  const { title, isCompact } = useCompactHeader(shared !== null || publishing.isOffered);
  // The header actions are keyed by the chat's id, so opening another chat remounts them and drops
  // a share dialog that was open for the previous one. The remaining props in actions are exactly
  // the five callbacks that Breadcrumb picks from AppTopBarProps.
  return (
    <header className={classNames('chat-header window-drag-region', isCompact && 'is-compact')}>
      {leadingSlot}
      <Breadcrumb
        element={title}
        title={conversationTitle}
        isTemporary={isConversationTitleTemporary}
        conversation={conversation}
        folder={conversation && getChatFolder(conversation, shareProps.project)}
        {...actions}
      />
      <div className="chat-header__actions">
        <CollaboratorAvatarStack conversation={conversation} />
        {onOpenSearch && (
          <ShortcutTooltip
            label="Find in chat"
            shortcut={getLabelsForOperatingSystem().shortcut('F')}
          >
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label="Find in chat"
              className="icon-button"
              onClick={onOpenSearch}
            >
              <Icon icon={Search} />
            </Button>
          </ShortcutTooltip>
        )}
        <HeaderActions
          key={conversation?.id}
          shared={shared}
          mayBeShared={
            conversation?.access_role !== 'collaborator' &&
            shareProps.project?.access_role !== 'member'
          }
          publishing={publishing}
          isCompact={isCompact}
          onMutated={shareProps.onMutated}
        />
        {trailingSlot}
      </div>
    </header>
  );
}

interface BreadcrumbProps
  extends Pick<
    AppTopBarProps,
    | 'conversation'
    | 'onNewConversation'
    | 'onRenameSubmit'
    | 'onArchiveConversation'
    | 'onUnarchiveConversation'
    | 'onDeleteConversation'
  > {
  /**
   * Attached to the nav element, on behalf of the hook that decides about the compact layout.
   */
  element: RefObject<HTMLElement | null>;
  title: string;
  isTemporary: boolean;
  /** The folder in which the chat works, if it is on this computer. */
  folder: string | null;
}

function Breadcrumb({
  element,
  title,
  isTemporary,
  conversation,
  folder,
  onNewConversation,
  onRenameSubmit,
  onArchiveConversation,
  onUnarchiveConversation,
  onDeleteConversation,
}: BreadcrumbProps) {
  // Identifies the chat together with its title, for example '["c1","Totals"]'. If the title
  // becomes 'Taxes', the string differs. JSON quotes the parts, so that two different pairs can't
  // run together into the same text.
  const subject = JSON.stringify([conversation?.id, title]);
  // The subject for which renaming began, or null if the title is not being renamed. Storing the
  // subject instead of a flag is what makes a change of chat or title noticeable during rendering,
  // before a field with an outdated title is shown.
  const [renamed, setRenamed] = useState<string | null>(null);
  // Ends the renaming if another chat is opened, or if the title has changed elsewhere.
  if (renamed !== null && renamed !== subject) setRenamed(null);
  // Lets the focus return to the menu button once the title field is gone.
  const menuButton = useRef<HTMLButtonElement>(null);
  const rename = () => setRenamed(subject);

  // The order of the pushes is the order in the menu: new chat, rename, open folder, archive or
  // unarchive, remove. A new chat can be started whatever the user's role is.
  const chatActions: ChatAction[] = [
    { label: 'New chat', icon: SquarePen, run: onNewConversation },
  ];
  const isManageable = canManageChat(conversation);
  if (isManageable) chatActions.push({ label: 'Rename chat', icon: PenLine, run: rename });
  // Depends on the folder alone, so a collaborator gets this item too if the chat has a folder on
  // this computer.
  if (folder) {
    const run = () => void openFolder(folder);
    chatActions.push({ label: getLabelsForOperatingSystem().openFolder, icon: FolderOpen, run });
  }
  // Checked a second time so that the folder item stays between renaming and archiving. A status
  // other than 'archived' leads to "Archive chat".
  if (isManageable) {
    chatActions.push(
      conversation?.status === 'archived'
        ? { label: 'Unarchive chat', icon: ArchiveRestore, run: onUnarchiveConversation }
        : { label: 'Archive chat', icon: Archive, run: onArchiveConversation },
      { label: 'Remove chat', icon: Trash2, run: onDeleteConversation, isFinal: true },
    );
  }

  // The field needs a chat record, so without one the heading is shown in any case. The heading
  // reacts to a double click under the same condition that puts "Rename chat" in the menu.
  return (
    <nav ref={element} aria-label="Breadcrumb" className="breadcrumb">
      {renamed === null || !conversation ? (
        <h1
          dir="auto"
          aria-current="page"
          className={classNames('breadcrumb__current', isTemporary && 'is-temporary')}
          onDoubleClick={isManageable ? rename : undefined}
        >
          <OverflowTooltip label={title} className="breadcrumb__label">
            {title}
          </OverflowTooltip>
        </h1>
      ) : (
        <ChatTitleField
          conversation={conversation}
          label="Rename chat"
          className="chat-title-field"
          onRename={onRenameSubmit}
          onEnd={(byKeyboard) => {
            setRenamed(null);
            // After Enter or Escape the focused field disappears, and keyboard users would lose
            // their place. If the field merely lost the focus, the user has already gone
            // elsewhere, and taking the focus back would interrupt them.
            if (byKeyboard) menuButton.current?.focus();
          }}
        />
      )}
      <DropdownMenu>
        <ShortcutTooltip label="Chat actions">
          <DropdownMenuTrigger asChild>
            <Button
              ref={menuButton}
              variant="ghost"
              size="icon-sm"
              aria-label="Chat actions"
              // Hides the button until the title is known, because the button is placed right after it.
              className={classNames('icon-button', !title && 'is-awaited')}
            >
              <Icon icon={Ellipsis} />
            </Button>
          </DropdownMenuTrigger>
        </ShortcutTooltip>
        <DropdownMenuContent align="start">
          {chatActions.map(({ label: name, icon, run, isFinal }) => (
            <DropdownMenuItem
              key={name}
              variant={isFinal ? 'destructive' : 'default'}
              onSelect={run}
            >
              <Icon icon={icon} />
              {name}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </nav>
  );
}
