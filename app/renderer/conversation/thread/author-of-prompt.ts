/*
 * Decides under which name and avatar seed the author of a prompt is shown, and whether a
 * conversation counts as shared. The hook reads the roster once per rendering and hands it to the
 * plain function, which needs no React.
 */
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  type ConversationRoster,
  useConversationRoster,
} from '../../services/placement/conversation-roster';
import type { ResolvedAuthor } from './chat-thread';

export interface Viewer {
  id: string;
  displayName: string | null;
  email: string | null;
}

export function authorOfPrompt(
  authorId: string | null,
  viewer: Viewer,
  roster: ConversationRoster,
  ownerId: string | undefined,
): ResolvedAuthor {
  // A prompt without an author ID counts as the viewer's own.
  if (!authorId || authorId === viewer.id) {
    // Trimming and `||` make blank text count as missing: a name of two spaces falls through to
    // the email, then to "You".
    const email = viewer.email?.trim();
    return {
      label: viewer.displayName?.trim() || email || 'You',
      seed: email || viewer.id || 'you',
      isSelf: true,
    };
  }
  const member = roster.byUserId.get(authorId);
  if (member) return { label: member.label, seed: member.email || member.label, isSelf: false };
  return { label: authorId === ownerId ? 'Host' : 'Collaborator', seed: authorId, isSelf: false };
}

const isMarkedShared = (conversation: Conversation | null) =>
  Boolean(conversation?.shared_with_others || conversation?.is_shared) ||
  conversation?.access_role === 'collaborator';

/** Names the people of a conversation, and tells whether there are others than the viewer. */
export function useAuthorResolver(conversation: Conversation | null, viewer: Viewer) {
  const roster = useConversationRoster(conversation);
  // A roster that lists only the viewer doesn't make the conversation shared.
  const hasOthers = [...roster.byUserId.keys()].some((userId) => userId !== viewer.id);
  return {
    isShared: isMarkedShared(conversation) || hasOthers,
    resolveAuthor: (authorId: string | null) =>
      authorOfPrompt(authorId, viewer, roster, conversation?.user_id),
  };
}
