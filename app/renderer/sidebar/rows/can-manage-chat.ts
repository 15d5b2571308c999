import type { Conversation } from '../../services/cloud/conversations/conversation';

/** Whether the chat is the user's to rename, archive and remove. */
export const canManageChat = ({ access_role }: Conversation): boolean =>
  access_role !== 'collaborator';
