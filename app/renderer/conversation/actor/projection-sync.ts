import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationActorState } from './actor-state';
import { withChanges } from './with-changes';

const MAX_COMMAND_IDS = 50;

export interface ProjectionSyncOptions {
  /** The oldest acceptable revision of the conversation. If the response is older, another request follows. */
  targetRevision?: number | null;
  /** Whether to bypass all caches. */
  forceFresh?: boolean;
  /** Whether to wait a moment, so that further requests can be combined with this one. */
  debounce?: boolean;
  /** The commands to read. By default, all of them are read. */
  commandIds?: readonly string[];
}

export const getConversationRevision = ({ control }: ConversationActorState) =>
  control?.revision ?? 0;

/** Returns the existing array if no ID has to be added, because the caller compares the arrays by identity. */
function combineCommandIds(
  waitingRequest: ConversationActorState['projectionSync'],
  { forceFresh, commandIds }: ProjectionSyncOptions,
  hasHigherTarget: boolean,
): string[] | null {
  const waitingIds = waitingRequest?.commandIds ?? null;
  if (forceFresh) return null;
  if (!commandIds?.length) return hasHigherTarget ? null : waitingIds;
  if (waitingRequest && !waitingIds) return null;
  const ids = [...new Set([...(waitingIds ?? []), ...commandIds])];
  if (ids.length > MAX_COMMAND_IDS) return null;
  return ids.length === waitingIds?.length ? waitingIds : ids;
}

function getHigherRevision(a: number | null, b: number | null): number | null {
  if (a === null) return b;
  return b === null ? a : Math.max(a, b);
}

/**
 * Requests the conversation's latest state from the cloud service. If a request is already waiting, combines both into
 * one.
 */
export function coalesceProjectionSync(
  state: ConversationActorState,
  options: ProjectionSyncOptions,
): ConversationActorState {
  const { targetRevision = null, forceFresh = false, debounce = false } = options;
  const isReached = targetRevision !== null && targetRevision <= getConversationRevision(state);
  if (isReached && !forceFresh) return state;

  const waitingRequest = state.projectionSync;
  const waitingTarget = waitingRequest?.targetRevision ?? null;
  const target = getHigherRevision(waitingTarget, targetRevision);
  const commandIds = combineCommandIds(waitingRequest, options, target !== waitingTarget);
  // If the waiting request already reads all necessary commands, updates it and keeps its ID. A request with a new ID
  // would be sent in addition.
  if (waitingRequest && !forceFresh && commandIds === waitingRequest.commandIds) {
    const changes = { targetRevision: target, debounce: waitingRequest.debounce && debounce };
    return withChanges(state, { projectionSync: withChanges(waitingRequest, changes) });
  }
  return {
    ...state,
    projectionSync: {
      id: state.nextProjectionSyncId,
      targetRevision: target,
      forceFresh: forceFresh || (waitingRequest?.forceFresh ?? false),
      debounce,
      commandIds,
    },
    nextProjectionSyncId: state.nextProjectionSyncId + 1,
  };
}

export function markCloudSyncComplete(state: ConversationActorState): ConversationActorState {
  const request = state.projectionSync;
  if (!request) return state;
  const { targetRevision, debounce } = request;
  const settled = { ...state, projectionSync: null };
  return targetRevision !== null && getConversationRevision(state) < targetRevision
    ? coalesceProjectionSync(settled, { targetRevision, forceFresh: true, debounce })
    : settled;
}

export interface FailedSync {
  requestId: number;
  targetRevisionAtStart: number | null;
  retryUnversioned: boolean;
}

/**
 * Records that a request for the conversation's state has failed. Schedules a new request if a newer revision has been
 * announced in the meantime. With `retryUnversioned`, also schedules one if the failed request didn't name a revision.
 */
export function failProjectionSync(
  state: ConversationActorState,
  { requestId, targetRevisionAtStart, retryUnversioned }: FailedSync,
): ConversationActorState {
  const request = state.projectionSync;
  if (request?.id !== requestId) return state;
  const { targetRevision, debounce } = request;
  const settled = { ...state, projectionSync: null };
  const hasNewTarget =
    targetRevision !== null &&
    (targetRevisionAtStart === null || targetRevision > targetRevisionAtStart);
  if (hasNewTarget) {
    return coalesceProjectionSync(settled, { targetRevision, forceFresh: true, debounce });
  }
  const shouldRetry = retryUnversioned && targetRevisionAtStart === null;
  return shouldRetry
    ? coalesceProjectionSync(settled, { forceFresh: true, debounce: true })
    : settled;
}

export function clearSyncRequestIfUpToDate(
  state: ConversationActorState,
  receivedProjection: ActorProjection,
): ConversationActorState {
  const request = state.projectionSync;
  return request &&
    !request.forceFresh &&
    request.targetRevision !== null &&
    receivedProjection.control.revision >= request.targetRevision
    ? { ...state, projectionSync: null }
    : state;
}
