import { isLocallyHostedConversation } from '../../handoff/locally-hosted-conversation';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import {
  type AcceptedCommand,
  submitCollaboratorPrompt,
} from '../../services/cloud/actors/collaborator-prompt';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import {
  conversationPlacement,
  type Placement,
} from '../../services/placement/conversation-placement';
import { currentDeviceId } from '../../services/session/device-identity';
import type { Presence } from './pending-prompts';
import { accountChanged } from './sending-page';

/**
 * The information that a chat page needs to send its messages. Read it again after each `await`, because it may change.
 */
export interface MessageContext {
  accountId: string | null;
  /** Whether the payment preferences are loaded. */
  arePreferencesResolved: boolean;
  heldConversation(id: string): Conversation | null;
  presence(conversationId: string): Presence;
  setConversation(conversation: Conversation): void;
  /** Called just before the message is sent. */
  onSending(conversationId: string, commandId: string): void;
  /** Sends the message through the agent runtime on this computer. */
  sendHostMessage(command: ActorCommand): Promise<AcceptedCommand>;
}

const NOT_READY = 'This chat is not ready to receive messages. Check its connection and try again.';
const MOVING = 'This chat is moving between runtimes. Your draft is preserved.';

/** Error codes that may mean that the conversation now runs on another computer or in the cloud. */
const MOVED_CODES: readonly unknown[] = [
  'conversation_actor_host_mismatch',
  'conversation_handoff_in_progress',
  'conversation_active_in_cloud',
  'conversation_execution_binding_unavailable',
  'runtime_binding_stale',
  'runtime_owner_mismatch',
  'sidecar_backend_request_rejected',
];

/** Returns an error if no messages can be sent to the conversation at the moment, or null if they can. */
function getPlacementRefusal(placement: Placement, code?: string): RuntimeAdmissionError | null {
  if (placement.kind === 'transition') return new RuntimeAdmissionError(MOVING, true, code);
  if (placement.kind === 'remote' && !placement.canSubmit) {
    return new RuntimeAdmissionError(NOT_READY, true, code);
  }
  return null;
}

function createMovedError({ host_runtime }: Conversation, code: string): RuntimeAdmissionError {
  const locationText = host_runtime?.location === 'cloud' ? 'in the cloud' : 'on another device';
  const message = `This chat now runs ${locationText}. Review your prompt before sending again.`;
  return new RuntimeAdmissionError(message, false, code);
}

/** Sends a message to the computer or cloud service that runs the conversation's agent. */
export async function sendMessage(
  getContext: () => MessageContext,
  command: ActorCommand,
): Promise<AcceptedCommand> {
  const { conversation_id: conversationId } = command;
  const { accountId, arePreferencesResolved } = getContext();
  if (!arePreferencesResolved) {
    throw new RuntimeAdmissionError('Wait for your funding preferences to load.');
  }
  if (!accountId) throw new RuntimeAdmissionError('Conversation identity is unavailable.');
  const requireAccount = () => {
    if (getContext().presence(conversationId) === 'signed-out') throw accountChanged();
  };
  const readConversation = async () => {
    const fetched = await cloudApi.getConversation(conversationId);
    requireAccount();
    if (getContext().presence(conversationId) === 'here') getContext().setConversation(fetched);
    return fetched;
  };
  const isHostedHere = (conversation: Conversation) =>
    isLocallyHostedConversation(conversation, conversationId, accountId);
  const placementOf = (conversation: Conversation): Placement =>
    isHostedHere(conversation) ? { kind: 'local' } : conversationPlacement(conversation, accountId);

  requireAccount();
  const held = getContext().heldConversation(conversationId);
  const isCertain = held && (currentDeviceId() === null || isHostedHere(held));
  const conversation = isCertain ? held : await readConversation();
  const placement = placementOf(conversation);
  const refusal = getPlacementRefusal(placement);
  if (refusal) throw refusal;
  getContext().onSending(conversationId, command.command_id);
  if (placement.kind === 'remote') return submitCollaboratorPrompt(command);
  try {
    return await getContext().sendHostMessage(command);
  } catch (error) {
    const { code } = error as { code?: unknown };
    if (typeof code !== 'string' || !MOVED_CODES.includes(code) || !isHostedHere(conversation)) {
      throw error;
    }
    const fresh = await readConversation().catch(() => null);
    requireAccount();
    if (!fresh) throw error;
    const newPlacement = placementOf(fresh);
    const newRefusal = getPlacementRefusal(newPlacement, code);
    if (newRefusal) throw newRefusal;
    throw newPlacement.kind === 'remote' ? createMovedError(fresh, code) : error;
  }
}
