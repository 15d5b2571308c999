/*
 * Converts a conversation's actor state back into a checkpoint, the form in which the service
 * reports commands and control, and merges two such projections into one. Merging replays both
 * projections through the actor reducer and exports the resulting state again, so the reducer's
 * rules decide which facts win. Exporting can yield null, and the merge handles that itself.
 */
import type {
  ActorCommandRecord,
  ActorProjection,
} from '../../services/cloud/actors/actor-records';
import {
  actorProjectionReducer,
  createConversationActorState,
} from '../actor/actor-projection-reducer';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';

/**
 * Caches the exported record of each entry. While an answer grows, all entries are exported many times a minute, but
 * most of them haven't changed.
 */
const records = new WeakMap<ActorCommandEntry, ActorCommandRecord>();

/** Returns the service's record of a command, or null if the actor hasn't acknowledged the command yet. */
function getRecord(entry: ActorCommandEntry): ActorCommandRecord | null {
  // The cache is keyed by the identity of the entry. A changed command must therefore arrive as a
  // new entry object, because one modified in place would keep its old record.
  const cachedRecord = records.get(entry);
  if (cachedRecord) return cachedRecord;
  const { actorSequence, state } = entry;
  if (actorSequence === null || state === 'submitting' || state === 'submission_failed')
    return null;
  const record: ActorCommandRecord = {
    command: entry.command,
    actor_sequence: actorSequence,
    execution_sequence: entry.executionSequence,
    state,
    delivered_to_command_id: entry.deliveredToCommandId,
    canceled_by: entry.canceledBy ?? undefined,
    interrupt_deferred: entry.interruptDeferred,
    user_message_id: entry.userMessageId ?? '',
    assistant_message_id: entry.assistantMessageId ?? '',
    interrupt_reserved: entry.interruptReserved,
    latest_promotion_outcome: entry.latestPromotionOutcome,
    snapshot: entry.snapshot,
    turn_started_at: entry.turnStartedAt,
    turn_elapsed_ms: entry.turnElapsedMs,
  };
  records.set(entry, record);
  return record;
}

export function exportActorCheckpoint(state: ConversationActorState): ActorProjection | null {
  const { conversationId, control } = state;
  // A degraded state is never exported, nor is one that has no conversation ID or control yet.
  if (!conversationId || !control || state.degraded !== null) return null;
  return {
    protocol_version: 1,
    conversation_id: conversationId,
    kind: 'checkpoint',
    commands: [...state.commandsById.values()].map(getRecord).filter((record) => record !== null),
    control,
    has_more: state.hasMore,
  };
}

export function mergeBootstrapProjection(
  cached: ActorProjection | undefined,
  fetched: ActorProjection,
): ActorProjection {
  // Without a cached projection the left side is undefined, which also differs from the fetched
  // ID.
  if (cached?.conversation_id !== fetched.conversation_id) return fetched;
  const merged = [cached, fetched].reduce(
    (state, projection) =>
      actorProjectionReducer(state, { type: 'projection_applied', projection }),
    createConversationActorState(cached.conversation_id),
  );
  // Falls back to the cached projection if applying the fetched one left a state that can't be
  // exported.
  return exportActorCheckpoint(merged) ?? cached;
}
