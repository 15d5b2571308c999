import { isRecord } from './is-record';
import { getTextOrNull } from './non-empty-text';

/**
 * Returns the name that the host sees for a participant of a chat, or null if the user doesn't take part. Adds the
 * email address, because users can choose any name.
 */
export function formatParticipantName(participants: unknown, userId: string): string | null {
  if (!Array.isArray(participants)) return null;
  const person = participants.filter(isRecord).find(({ user_id }) => user_id === userId);
  if (!person) return null;
  const name = getTextOrNull(person.display_name);
  const address = getTextOrNull(person.email);
  return name && address ? `${name} (${address})` : (name ?? address ?? userId);
}
