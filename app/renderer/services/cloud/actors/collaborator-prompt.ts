import { jsonRequest } from '../../session/api-fetch';
import { throwSendFailure } from '../errors/throw-send-failure';
import { apiPath, errorWithMessage, read, send } from '../request';
import type { ActorCommand, CommandReceipt } from './actor-records';

/** The result of sending a prompt, through the cloud service or through the local agent runtime. */
export interface AcceptedCommand {
  status: 'accepted';
  command_id: string;
  actor_sequence: number;
  message_id: string | null;
  assistant_message_id: string | null;
  promotion_applied?: boolean;
}

const getCommandsPath = (id: string) => apiPath`/agents/conversation-actors/${id}/commands`;

/**
 * Returns the time since the command was created. If the clock was set back, this difference is too short. The result
 * is therefore never less than the measured preparation time.
 */
export function getCommandAgeMs({ created_at, metadata }: ActorCommand) {
  if (!created_at) return undefined;
  return Math.max(metadata.preparation_elapsed_ms ?? 0, Date.now() - Date.parse(created_at));
}

/** Sends a prompt to a chat whose agents work on another person's computer. */
export async function submitCollaboratorPrompt(command: ActorCommand): Promise<AcceptedCommand> {
  const { stored } = await read<CommandReceipt>(
    getCommandsPath(command.conversation_id),
    throwSendFailure,
    jsonRequest('POST', {
      effective_preparation_elapsed_ms: getCommandAgeMs(command),
      command,
    }),
  );
  return {
    status: 'accepted',
    command_id: stored.command.command_id,
    actor_sequence: stored.actor_sequence,
    message_id: stored.user_message_id ?? null,
    assistant_message_id: stored.assistant_message_id ?? null,
    ...(stored.promotion_applied !== undefined && { promotion_applied: stored.promotion_applied }),
  };
}

/** Stops the turn that the command `targetCommandId` has started. */
export async function cancelConversationActor(
  conversationId: string,
  authorId: string,
  targetCommandId: string,
): Promise<void> {
  const command = {
    command_id: `cancel:${crypto.randomUUID()}`,
    conversation_id: conversationId,
    kind: 'cancel',
    author_id: authorId,
    content: '',
    target_command_id: targetCommandId,
  };
  const refusal = errorWithMessage('Failed to stop active turn');
  await send(getCommandsPath(conversationId), jsonRequest('POST', { command }), refusal);
}
