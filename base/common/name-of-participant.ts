import { isRecord } from './is-record';
import { getTextOrNull } from './non-empty-text';

/**
 * Returns a user's name and email address as they are shown to the host of the chat, or null if the user isn't a
 * participant of the chat. The email address is included because users can choose any name.
 */
export function formatParticipantName(participants: unknown, userId: string): string | null {
  if (!Array.isArray(participants)) return null;
  const person = participants.filter(isRecord).find(({ user_id }) => user_id === userId);
  if (!person) return null;
  const name = getTextOrNull(person.display_name);
  const address = getTextOrNull(person.email);
  return name && address ? `${name} (${address})` : (name ?? address ?? userId);
}
