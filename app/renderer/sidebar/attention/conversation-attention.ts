import type { ActorProjection } from '../../services/cloud/actors/actor-records';

/** Something in a chat that waits for its user. */
export interface ConversationAttention {
  tone: 'yellow' | 'red' | 'blue';
  /** Names this very event. */
  key: string;
  label: string;
  unread: boolean;
}

/** A question waits until it is answered, everything else until it was seen. */
export const isWaiting = ({ tone, unread }: ConversationAttention): boolean =>
  unread || tone === 'yellow';

export type AttentionItem = Omit<ConversationAttention, 'unread'>;

export const permissionAttention = (requestId: string): AttentionItem => ({
  tone: 'yellow',
  key: `permission:${requestId}`,
  label: 'Permission required',
});

export const inputAttention = (requestId: string): AttentionItem => ({
  tone: 'yellow',
  key: `input:${requestId}`,
  label: 'Input required',
});

const ASKING_SLOTS = ['permission', 'input'];

export const attentionSlotKey = (conversationId: string, { key }: AttentionItem): string =>
  `${conversationId}:${ASKING_SLOTS.find((slot) => key.startsWith(`${slot}:`)) ?? 'result'}`;

/** What the newest turn left behind; nothing while there is work to do. */
export function conversationResultAttention({
  control,
  commands,
}: Pick<ActorProjection, 'control' | 'commands'>): AttentionItem | null {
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
