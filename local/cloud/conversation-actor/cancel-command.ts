import type { ConversationCommand } from '../../runtime-link';

/**
 * Creates a command that cancels another command on behalf of a user, whether the other one is running or still
 * waiting.
 */
export const createCancelCommand = (
  conversation_id: string,
  target_command_id: string,
  author_id: string,
  now: number,
): ConversationCommand => ({
  command_id: `cancel:${crypto.randomUUID()}`,
  conversation_id,
  kind: 'cancel',
  author_id,
  content: '',
  created_at: new Date(now).toISOString(),
  target_command_id,
  metadata: {},
});
