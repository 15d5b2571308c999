import { isRecord } from './is-record';
import { nonEmptyText } from './non-empty-text';

/**
 * Returns how the host sees a participant of a chat, or null for anybody else. Users can choose any name, so the result
 * includes their email address.
 */
export function nameOfParticipant(participants: unknown, userId: string): string | null {
  if (!Array.isArray(participants)) return null;
  const person = participants.filter(isRecord).find(({ user_id }) => user_id === userId);
  if (!person) return null;
  const name = nonEmptyText(person.display_name);
  const address = nonEmptyText(person.email);
  return name && address ? `${name} (${address})` : (name ?? address ?? userId);
}
