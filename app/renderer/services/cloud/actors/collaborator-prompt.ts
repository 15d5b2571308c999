import { jsonRequest } from '../../session/api-fetch';
import type { ModelSelection } from '../credentials/model-selection';
import { throwSendFailure } from '../errors/throw-send-failure';
import { apiPath, read, send, withMessage } from '../request';
import type { ActorCommandKind, CommandReceipt } from './actor-records';

export interface PromptIntent {
  mode: ActorCommandKind;
  expectedActiveCommandId: string | null;
  /** For modes that act on another command. */
  targetCommandId?: string | null;
}

export interface CollaboratorPromptRequest {
  message: string;
  attachment_filenames?: string[];
  context_pills?: unknown[];
  client_message_id: string;
  intent: PromptIntent;
  model_selection?: ModelSelection | null;
  default_coding_executor?: string | null;
  /** When the user acted, ISO 8601. */
  action_started_at?: string;
  preparation_elapsed_ms?: number;
  effective_preparation_elapsed_ms?: number;
  routing_expected_funding_kind?: string;
  routing_expected_credential_provider?: string;
  routing_classifier?: string | null;
  routing_parent_decision_id?: string | null;
}

/** The same for a prompt that went through the agent runtime of this computer. */
export interface AcceptedCommand {
  status: 'accepted';
  command_id: string;
  actor_sequence: number;
  message_id: string | null;
  assistant_message_id: string | null;
  promotion_applied?: boolean;
}

const commandsOf = (id: string) => apiPath`/agents/conversation-actors/${id}/commands`;

const commandMetadata = (request: CollaboratorPromptRequest) => ({
  model_selection: request.model_selection,
  attachment_filenames: request.attachment_filenames ?? [],
  context_pills: request.context_pills ?? [],
  default_coding_executor: request.default_coding_executor,
  preparation_elapsed_ms: request.preparation_elapsed_ms,
  routing_expected_funding_kind: request.routing_expected_funding_kind,
  routing_expected_credential_provider: request.routing_expected_credential_provider,
  ...(request.routing_classifier && { routing_classifier: request.routing_classifier }),
  ...(request.routing_parent_decision_id && {
    routing_parent_decision_id: request.routing_parent_decision_id,
  }),
});

/** Prompts a conversation whose agents work on somebody else's computer. */
export async function submitCollaboratorPrompt(
  conversationId: string,
  authorId: string,
  request: CollaboratorPromptRequest,
): Promise<AcceptedCommand> {
  const { intent } = request;
  const command = {
    command_id: request.client_message_id,
    conversation_id: conversationId,
    kind: intent.mode,
    author_id: authorId,
    content: request.message,
    created_at: request.action_started_at,
    expected_active_command_id: intent.expectedActiveCommandId,
    ...('targetCommandId' in intent && { target_command_id: intent.targetCommandId }),
    metadata: commandMetadata(request),
  };
  const { stored } = await read<CommandReceipt>(
    commandsOf(conversationId),
    throwSendFailure,
    jsonRequest('POST', {
      effective_preparation_elapsed_ms: request.effective_preparation_elapsed_ms,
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
  const refusal = withMessage('Failed to stop active turn');
  await send(commandsOf(conversationId), jsonRequest('POST', { command }), refusal);
}
