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

/** What a page knows of the way to its conversation, as it is at the moment of asking. */
export interface MessageRoad {
  accountId: string | null;
  /** Who pays is known. */
  arePreferencesResolved: boolean;
  heldConversation(id: string): Conversation | null;
  presence(conversationId: string): Presence;
  setConversation(conversation: Conversation): void;
  /** Just before the message leaves. */
  onSending(conversationId: string, commandId: string): void;
  /** Through the agent runtime of this computer. */
  sendHostMessage(command: ActorCommand): Promise<AcceptedCommand>;
}

const NOT_READY = 'This chat is not ready to receive messages. Check its connection and try again.';
const MOVING = 'This chat is moving between runtimes. Your draft is preserved.';

/** The runtime here refuses for a reason that may lie in a move of the conversation. */
const MOVED_CODES: readonly unknown[] = [
  'conversation_actor_host_mismatch',
  'conversation_handoff_in_progress',
  'conversation_active_in_cloud',
  'conversation_execution_binding_unavailable',
  'runtime_binding_stale',
  'runtime_owner_mismatch',
  'sidecar_backend_request_rejected',
];

/** Why nothing can be sent where the conversation now works; null where it can. */
function placementRefusal(placement: Placement, code?: string): RuntimeAdmissionError | null {
  if (placement.kind === 'transition') return new RuntimeAdmissionError(MOVING, true, code);
  if (placement.kind === 'remote' && !placement.canSubmit) {
    return new RuntimeAdmissionError(NOT_READY, true, code);
  }
  return null;
}

function movedAway({ host_runtime }: Conversation, code: string): RuntimeAdmissionError {
  const place = host_runtime?.location === 'cloud' ? 'in the cloud' : 'on another device';
  const message = `This chat now runs ${place}. Review your prompt before sending again.`;
  return new RuntimeAdmissionError(message, false, code);
}

/** Takes a message to where the conversation's agents work. */
export async function sendMessage(
  road: () => MessageRoad,
  command: ActorCommand,
): Promise<AcceptedCommand> {
  const { conversation_id: conversationId } = command;
  const { accountId, arePreferencesResolved } = road();
  if (!arePreferencesResolved) {
    throw new RuntimeAdmissionError('Wait for your funding preferences to load.');
  }
  if (!accountId) throw new RuntimeAdmissionError('Conversation identity is unavailable.');
  const requireAccount = () => {
    if (road().presence(conversationId) === 'signed-out') throw accountChanged();
  };
  const readAgain = async () => {
    const fetched = await cloudApi.getConversation(conversationId);
    requireAccount();
    if (road().presence(conversationId) === 'here') road().setConversation(fetched);
    return fetched;
  };
  const isHostedHere = (conversation: Conversation) =>
    isLocallyHostedConversation(conversation, conversationId, accountId);
  const placementOf = (conversation: Conversation): Placement =>
    isHostedHere(conversation) ? { kind: 'local' } : conversationPlacement(conversation, accountId);

  requireAccount();
  const held = road().heldConversation(conversationId);
  const isCertain = held && (currentDeviceId() === null || isHostedHere(held));
  const conversation = isCertain ? held : await readAgain();
  const placement = placementOf(conversation);
  const refusal = placementRefusal(placement);
  if (refusal) throw refusal;
  road().onSending(conversationId, command.command_id);
  if (placement.kind === 'remote') return submitCollaboratorPrompt(command);
  try {
    return await road().sendHostMessage(command);
  } catch (error) {
    const { code } = error as { code?: unknown };
    if (typeof code !== 'string' || !MOVED_CODES.includes(code) || !isHostedHere(conversation)) {
      throw error;
    }
    const fresh = await readAgain().catch(() => null);
    requireAccount();
    if (!fresh) throw error;
    const now = placementOf(fresh);
    const moved = placementRefusal(now, code);
    if (moved) throw moved;
    throw now.kind === 'remote' ? movedAway(fresh, code) : error;
  }
}
