import { isRecord } from './is-record';
import { nonEmptyText } from './non-empty-text';

/**
 * How the host knows somebody who takes part in a chat, from the service's list; null for one who
 * doesn't. Names can be chosen freely, so the address stands with them.
 */
export function nameOfParticipant(participants: unknown, userId: string): string | null {
  if (!Array.isArray(participants)) return null;
  const person = participants.filter(isRecord).find(({ user_id }) => user_id === userId);
  if (!person) return null;
  const name = nonEmptyText(person.display_name);
  const address = nonEmptyText(person.email);
  return name && address ? `${name} (${address})` : (name ?? address ?? userId);
}
