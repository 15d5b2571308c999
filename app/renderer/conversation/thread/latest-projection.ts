import { withDeadline } from '../../../../base/common/deadline';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';

const TIMEOUT_MS = 30_000;
const NEWEST_COMMANDS = 5;

/** Reads only the given commands. Rejects if the conversation no longer has the expected revision. */
export const loadActorProjectionForCommands = (
  conversationId: string,
  commandIds: string[],
  expectedRevision: number,
  abortSignal: AbortSignal,
): Promise<ActorProjection> =>
  withDeadline(
    (signal) =>
      cloudApi.getActorConversationProjection(conversationId, {
        commandIds,
        expectedRevision,
        requireFresh: true,
        signal,
      }),
    TIMEOUT_MS,
    'Scoped actor projection request timed out',
    abortSignal,
  );

interface LatestRead {
  projection: Promise<ActorProjection>;
  requiresNewRequest: boolean;
  /** Whether this request has been sent. It has to wait until the previous one has ended. */
  hasStarted: boolean;
}

/**
 * Creates a function that requests the newest turns. Simultaneous calls share one request. A call with
 * `requiresNewRequest` needs the state at the time of the call, so it can only share a request that hasn't been sent
 * yet.
 */
export function createNewestTurnsLoader(
  conversationId: string,
  abortSignal: AbortSignal,
): (requiresNewRequest: boolean) => Promise<ActorProjection> {
  const requestProjection = () =>
    withDeadline(
      (signal) =>
        cloudApi.getActorConversationProjection(conversationId, {
          limit: NEWEST_COMMANDS,
          requireFresh: true,
          signal,
        }),
      TIMEOUT_MS,
      'Latest actor projection request timed out',
      abortSignal,
    );
  let latestRead: LatestRead | null = null;

  return (requiresNewRequest) => {
    let read: LatestRead;
    if (latestRead) {
      const willBeFresh = latestRead.requiresNewRequest && !latestRead.hasStarted;
      if (!requiresNewRequest || willBeFresh) return latestRead.projection;
      const start = () => {
        read.hasStarted = true;
        return requestProjection();
      };
      const projection = latestRead.projection.then(start, start);
      read = { projection, requiresNewRequest, hasStarted: false };
    } else {
      read = { projection: requestProjection(), requiresNewRequest, hasStarted: true };
    }
    latestRead = read;

    const forget = () => {
      if (latestRead === read) latestRead = null;
    };
    read.projection.then(forget, forget);
    return read.projection;
  };
}
