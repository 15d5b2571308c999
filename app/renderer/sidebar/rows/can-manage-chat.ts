import type { Conversation } from '../../services/cloud/conversations/conversation';

/** Returns whether the user may rename, archive and remove the chat. */
export const canManageChat = ({ access_role }: Conversation): boolean =>
  access_role !== 'collaborator';
