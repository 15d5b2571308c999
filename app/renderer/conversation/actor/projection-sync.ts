import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationActorState } from './actor-state';
import { withChanges } from './with-changes';

const MAX_COMMAND_IDS = 50;

export interface ProjectionSyncOptions {
  /** The revision that the projection must reach. */
  targetRevision?: number | null;
  /** Whether to bypass all caches. */
  forceFresh?: boolean;
  /** Whether to wait a moment, so that further requests can be combined with this one. */
  debounce?: boolean;
  /** The commands to read. By default, all of them are read. */
  commandIds?: readonly string[];
}

export const getCurrentRevision = ({ control }: ConversationActorState) => control?.revision ?? 0;

function commandIdsFor(
  current: ConversationActorState['projectionSync'],
  { forceFresh, commandIds }: ProjectionSyncOptions,
  hasHigherTarget: boolean,
): string[] | null {
  if (forceFresh) return null;
  if (!commandIds?.length) return hasHigherTarget ? null : (current?.commandIds ?? null);
  if (current && !current.commandIds) return null;
  const ids = [...new Set([...(current?.commandIds ?? []), ...commandIds])];
  if (ids.length > MAX_COMMAND_IDS) return null;
  return ids.length === current?.commandIds?.length ? current.commandIds : ids;
}

/**
 * Adds a sync request to the state, or combines it with the one that is already waiting. If only the target revision
 * rises, the waiting request keeps its ID, so that its delay doesn't start again.
 */
export function coalesceProjectionSync(
  state: ConversationActorState,
  demand: ProjectionSyncOptions,
): ConversationActorState {
  const { targetRevision = null, forceFresh = false, debounce = false } = demand;
  if (!forceFresh && targetRevision !== null && targetRevision <= getCurrentRevision(state))
    return state;
  const current = state.projectionSync;
  const heldTarget = current?.targetRevision ?? null;
  const target =
    targetRevision === null ? heldTarget : Math.max(targetRevision, heldTarget ?? targetRevision);
  const commandIds = commandIdsFor(current, demand, target !== heldTarget);

  if (current && !forceFresh && commandIds === current.commandIds) {
    return withChanges(state, {
      projectionSync: withChanges(current, {
        targetRevision: target,
        debounce: current.debounce && debounce,
      }),
    });
  }
  return {
    ...state,
    projectionSync: {
      id: state.nextProjectionSyncId,
      targetRevision: target,
      forceFresh: forceFresh || (current?.forceFresh ?? false),
      debounce,
      commandIds,
    },
    nextProjectionSyncId: state.nextProjectionSyncId + 1,
  };
}

/**
 * Ends the current sync request after its projection was applied to the state. Starts another one if the projection was
 * older than required.
 */
export function completeProjectionSync(state: ConversationActorState): ConversationActorState {
  const request = state.projectionSync;
  if (!request) return state;
  const { targetRevision, debounce } = request;
  const settled = { ...state, projectionSync: null };
  return targetRevision !== null && getCurrentRevision(state) < targetRevision
    ? coalesceProjectionSync(settled, { targetRevision, forceFresh: true, debounce })
    : settled;
}

export interface FailedSync {
  requestId: number;
  targetRevisionAtStart: number | null;
  /** Whether to try again if the request had no target revision. */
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

/** Drops the current sync request if the given projection has already reached the request's target revision. */
export function dropCompletedSync(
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
