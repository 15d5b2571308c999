import { Archive, PenLine, Pin, PinOff, Trash2 } from 'lucide-react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { canManageChat } from '../rows/can-manage-chat';
import type { SidebarAction } from '../sidebar-action';

interface ChatActionInputs {
  isPinned: boolean;
  togglePinned(conversationId: string): void;
  startRename(conversation: Conversation): void;
  archiveChat(conversation: Conversation): Promise<void>;
  removeChat(conversation: Conversation): Promise<void>;
}

/** What a chat's menu offers, in its order. */
export const chatActions = ({
  isPinned,
  togglePinned,
  startRename,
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
