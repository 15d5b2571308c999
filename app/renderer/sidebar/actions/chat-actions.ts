/*
 * Describes the menu of a chat as data for `ActionMenu`. The work itself is done by the functions
 * that the caller passes in, except for opening the folder, which goes to `openFolder`. Renaming,
 * archiving and removing are offered if `canManageChat` allows them, while pinning is always
 * offered.
 */
import { Archive, FolderOpen, PenLine, Pin, PinOff, Trash2 } from 'lucide-react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import { canManageChat } from '../rows/can-manage-chat';
import type { SidebarAction } from '../sidebar-action';
import { openFolder } from './open-folder';

interface ChatActionInputs {
  /**
   * Belongs to the chat whose menu is open, so the actions must be created again for another chat
   * or after a change.
   */
  isPinned: boolean;
  togglePinned(conversationId: string): void;
  startRename(conversation: Conversation): void;
  /** Returns the folder in which the chat's agents work, or null if it is on another computer. */
  getFolder(conversation: Conversation): string | null;
  archiveChat(conversation: Conversation): void;
  removeChat(conversation: Conversation): Promise<void>;
}

/** Returns the entries of a chat's menu, in their order. */
export const createChatActions = ({
  isPinned,
  togglePinned,
  startRename,
  getFolder,
  archiveChat,
  removeChat,
}: ChatActionInputs): SidebarAction<Conversation>[] => [
  {
    id: 'pin',
    label: isPinned ? 'Unpin chat' : 'Pin chat',
    icon: isPinned ? PinOff : Pin,
    run: ({ id }) => togglePinned(id),
  },
  { id: 'rename', label: 'Rename chat', icon: PenLine, isOffered: canManageChat, run: startRename },
  {
    id: 'folder',
    label: getLabelsForOperatingSystem().openFolder,
    icon: FolderOpen,
    // A chat without a folder on this computer doesn't get the entry at all, rather than a
    // disabled one.
    isOffered: (chat) => getFolder(chat) !== null,
    // The folder is looked up again on the click. If it has become null by then, `openFolder` does
    // nothing.
    run: (chat) => openFolder(getFolder(chat)),
  },
  {
    id: 'archive',
    label: 'Archive chat',
    icon: Archive,
    isOffered: canManageChat,
    run: archiveChat,
  },
  {
    id: 'remove',
    label: 'Remove',
    icon: Trash2,
    isDangerous: true,
    isOffered: canManageChat,
    run: removeChat,
  },
];
