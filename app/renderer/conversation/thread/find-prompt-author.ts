/*
 * Finds the label and seed under which a prompt's author is shown, and tells whether a chat is
 * shared. The hook reads the chat's roster and hands it, with the owner ID, to `findPromptAuthor`,
 * which tries the viewer, then the roster, then the owner.
 */
import { useCallback } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  type RosterMember,
  useConversationRoster,
} from '../../services/placement/use-conversation-roster';
import type { ResolvedAuthor } from './chat-thread';

export interface Viewer {
  id: string;
  displayName: string | null;
  email: string | null;
}

/** If `authorId` is null, the prompt is from the viewer. */
export function findPromptAuthor(
  authorId: string | null,
  viewer: Viewer,
  roster: readonly RosterMember[],
  ownerId: string | undefined,
): ResolvedAuthor {
  if (!authorId || authorId === viewer.id) {
    const email = viewer.email?.trim();
    return {
      label: viewer.displayName?.trim() || email || 'You',
      seed: email || viewer.id || 'you',
      isSelf: true,
    };
  }
  const member = roster.find(({ userId }) => userId === authorId);
  if (member) return { label: member.label, seed: member.email || member.label, isSelf: false };
  // Reached if the roster is still loading or lacks the author. An undefined `ownerId` gives
  // `Collaborator`.
  return { label: authorId === ownerId ? 'Host' : 'Collaborator', seed: authorId, isSelf: false };
}

const isMarkedShared = (conversation: Conversation | null) =>
  Boolean(conversation?.shared_with_others || conversation?.is_shared) ||
  conversation?.access_role === 'collaborator';

/**
 * Returns two values: `resolveAuthor` finds the author of a prompt, and `isShared` tells whether the chat is shared
 * with other users.
 */
export function useAuthorResolver(conversation: Conversation | null, viewer: Viewer) {
  const roster = useConversationRoster(conversation);
  // A roster that lists just the viewer doesn't make a chat shared.
  const hasOthers = roster.some(({ userId }) => userId !== viewer.id);
  const ownerId = conversation?.user_id;
  // `resolveAuthor` keeps its identity as long as the viewer object, roster and owner ID do, so a
  // caller that creates a new `viewer` on each render gets a new function each time.
  return {
    isShared: isMarkedShared(conversation) || hasOthers,
    resolveAuthor: useCallback(
      (authorId: string | null) => findPromptAuthor(authorId, viewer, roster, ownerId),
      [viewer, roster, ownerId],
    ),
  };
}
