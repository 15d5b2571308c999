import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationActorState } from './actor-state';
import { withChanges } from './with-changes';

/** When the service's record has to be read again, and how much of it. */

const MAX_COMMAND_IDS = 50;

export interface SyncDemand {
  /** Read until the record has reached it. */
  targetRevision?: number | null;
  /** Past every cache. */
  forceFresh?: boolean;
  /** It may wait for more of its kind. */
  debounce?: boolean;
  /** Only these commands. */
  commandIds?: readonly string[];
}

export const heldRevision = ({ control }: ConversationActorState) => control?.revision ?? 0;

function commandIdsFor(
  outstanding: ConversationActorState['projectionSync'],
  { forceFresh, commandIds }: SyncDemand,
  isRaised: boolean,
): string[] | null {
  if (forceFresh) return null;
  if (!commandIds?.length) return isRaised ? null : (outstanding?.commandIds ?? null);
  if (outstanding && !outstanding.commandIds) return null;
  const ids = [...new Set([...(outstanding?.commandIds ?? []), ...commandIds])];
  if (ids.length > MAX_COMMAND_IDS) return null;
  return ids.length === outstanding?.commandIds?.length ? outstanding.commandIds : ids;
}

/**
 * Joins a demand with the request that is under way. A request that only got a higher target keeps its id,
 * and with it the delay that has begun; one that asks for more becomes a new request.
 */
export function coalesceProjectionSync(
  state: ConversationActorState,
  demand: SyncDemand,
): ConversationActorState {
  const { targetRevision = null, forceFresh = false, debounce = false } = demand;
  if (!forceFresh && targetRevision !== null && targetRevision <= heldRevision(state)) return state;
  const outstanding = state.projectionSync;
  const heldTarget = outstanding?.targetRevision ?? null;
  const target =
    targetRevision === null ? heldTarget : Math.max(targetRevision, heldTarget ?? targetRevision);
  const commandIds = commandIdsFor(outstanding, demand, target !== heldTarget);

  if (outstanding && !forceFresh && commandIds === outstanding.commandIds) {
    return withChanges(state, {
      projectionSync: withChanges(outstanding, {
        targetRevision: target,
        debounce: outstanding.debounce && debounce,
      }),
    });
  }
  return {
    ...state,
    projectionSync: {
      id: state.nextProjectionSyncId,
      targetRevision: target,
      forceFresh: forceFresh || (outstanding?.forceFresh ?? false),
      debounce,
      commandIds,
    },
    nextProjectionSyncId: state.nextProjectionSyncId + 1,
  };
}

/** Ends the request that is under way, once its record has been read into `state`. */
export function settleProjectionSync(state: ConversationActorState): ConversationActorState {
  const request = state.projectionSync;
  if (!request) return state;
  const { targetRevision, debounce } = request;
  const settled = { ...state, projectionSync: null };
  return targetRevision !== null && heldRevision(state) < targetRevision
    ? coalesceProjectionSync(settled, { targetRevision, forceFresh: true, debounce })
    : settled;
}

export interface FailedSync {
  requestId: number;
  targetRevisionAtStart: number | null;
  /** Try again, though nobody has named a revision. */
  retryUnversioned: boolean;
}

export function failProjectionSync(
  state: ConversationActorState,
  { requestId, targetRevisionAtStart, retryUnversioned }: FailedSync,
): ConversationActorState {
  const request = state.projectionSync;
  if (request?.id !== requestId) return state;
  const { targetRevision, debounce } = request;
  const settled = { ...state, projectionSync: null };
  if (
    targetRevision !== null &&
    (targetRevisionAtStart === null || targetRevision > targetRevisionAtStart)
  ) {
    return coalesceProjectionSync(settled, { targetRevision, forceFresh: true, debounce });
  }
  return retryUnversioned && targetRevisionAtStart === null
    ? coalesceProjectionSync(settled, { forceFresh: true, debounce: true })
    : settled;
}

/** A request is needless once what was pushed has reached its target. */
export function dropReachedSync(
  state: ConversationActorState,
  { control }: ActorProjection,
): ConversationActorState {
  const request = state.projectionSync;
  return request &&
    !request.forceFresh &&
    request.targetRevision !== null &&
    control.revision >= request.targetRevision
    ? { ...state, projectionSync: null }
    : state;
}
