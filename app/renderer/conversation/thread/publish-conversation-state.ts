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
  type ConversationBootstrap,
  evictConversationBootstraps,
  getConversationBootstrapQueryKey,
  readConversationBootstrap,
} from './conversation-bootstrap';
import type { OfflineCopies } from './offline-copies';
import { dropLandedPendingSubmissions } from './pending-submissions';

const endsActiveTurn = (cached: ActorProjection | undefined, next: ActorProjection) =>
  Boolean(cached?.control.active_command_id) &&
  cached?.control.active_command_id !== next.control.active_command_id;

/**
 * Stores the state of an open chat in the cache and on this device. If the cached state has a higher revision, stores
 * nothing and returns false. This doesn't apply to an `authoritative` state, which was just read from the service.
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

  const cached = readConversationBootstrap(client, conversationId)?.projection;
  if (!authoritative && cached && cached.control.revision > control.revision) return false;
  client.setQueryData<ConversationBootstrap>(getConversationBootstrapQueryKey(conversationId), {
    projection,
    cachedAt: Date.now(),
  });
  if (endsActiveTurn(cached, projection)) offlineCopies.writeNow(conversationId);
  else offlineCopies.writeSoon(conversationId);
  dropLandedPendingSubmissions(client, conversationId, projection);
  evictConversationBootstraps(client, conversationId);
  return true;
}
