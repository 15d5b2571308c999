import type { ActorProjection } from '../../services/cloud/actors/actor-records';

/** A marker next to a chat that needs the user's attention, for example because of an error or a question. */
export interface ConversationAttention {
  tone: 'yellow' | 'red' | 'blue';
  key: string;
  label: string;
  unread: boolean;
}

/** A request for permission or input (yellow) needs attention until it is answered, even if it was already seen. */
export const needsAttention = ({ tone, unread }: ConversationAttention): boolean =>
  unread || tone === 'yellow';

export type ChatAttentionMarker = Omit<ConversationAttention, 'unread'>;

export const createPermissionRequiredMarker = (requestId: string): ChatAttentionMarker => ({
  tone: 'yellow',
  key: `permission:${requestId}`,
  label: 'Permission required',
});

export const createInputRequiredMarker = (requestId: string): ChatAttentionMarker => ({
  tone: 'yellow',
  key: `input:${requestId}`,
  label: 'Input required',
});

const QUESTION_SLOTS = ['permission', 'input'];

export const attentionSlotKey = (conversationId: string, { key }: ChatAttentionMarker): string =>
  `${conversationId}:${QUESTION_SLOTS.find((slot) => key.startsWith(`${slot}:`)) ?? 'result'}`;

/**
 * Returns the marker that shows how a chat's latest prompt ended, or null while the agent is working. The marker's
 * `key` identifies this result, so that the sidebar can remember which results the user has already seen.
 */
export function conversationResultAttention({
  control,
  commands,
}: Pick<ActorProjection, 'control' | 'commands'>): ChatAttentionMarker | null {
  const isAtWork = control.phase === 'running' || control.phase === 'stopping';
  if (isAtWork || control.pending_command_ids.length > 0) return null;
  const [newest] = commands
    .filter(({ snapshot }) => snapshot)
    .sort((a, b) => b.actor_sequence - a.actor_sequence);
  if (!newest?.snapshot) return null;
  const { command_id, status, message_revision, error } = newest.snapshot;
  const key = `${command_id}:${status}:${message_revision}`;
  if (status === 'failed' || error) return { tone: 'red', key, label: 'Unread error' };
  return status === 'completed' ? { tone: 'blue', key, label: 'Unread response' } : null;
}
