import type { QueryClient } from '@tanstack/react-query';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationActorState } from '../actor/actor-state';
import {
  type ConversationWriteToken,
  isWriteTokenCurrent,
  readCachedConversation,
} from '../records/conversation-metadata';
import { exportActorCheckpoint } from './actor-checkpoint';
import {
  bootstrapKey,
  type ConversationBootstrap,
  evictConversationBootstraps,
  readConversationBootstrap,
} from './conversation-bootstrap';
import type { OfflineCopies } from './offline-copies';
import { dropLandedPendingSubmissions } from './pending-submissions';

const endsTurnOf = (held: ActorProjection | undefined, next: ActorProjection) =>
  Boolean(held?.control.active_command_id) &&
  held?.control.active_command_id !== next.control.active_command_id;

/**
 * Keeps what an open chat knows for the next time; false when nothing was kept. A state that is
 * `authoritative` has just been read from the service: it also replaces one of a higher revision.
 */
export function publishConversationState(
  client: QueryClient,
  offlineCopies: OfflineCopies,
  state: ConversationActorState,
  token: ConversationWriteToken,
  { authoritative = false } = {},
): boolean {
  const projection = exportActorCheckpoint(state);
  if (!projection) return false;
  const { conversation_id: conversationId, control } = projection;
  const isKnown = readCachedConversation(client, conversationId) !== null;
  if (!isKnown || !isWriteTokenCurrent(client, conversationId, token)) return false;

  const held = readConversationBootstrap(client, conversationId)?.projection;
  if (!authoritative && held && held.control.revision > control.revision) return false;
  client.setQueryData<ConversationBootstrap>(bootstrapKey(conversationId), {
    projection,
    cachedAt: Date.now(),
  });
  if (endsTurnOf(held, projection)) offlineCopies.writeNow(conversationId);
  else offlineCopies.writeSoon(conversationId);
  dropLandedPendingSubmissions(client, conversationId, projection);
  evictConversationBootstraps(client, conversationId);
  return true;
}
