import { withDeadline } from '../../../../base/common/deadline';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';

const TIMEOUT_MS = 30_000;
const NEWEST_COMMANDS = 5;

/** Reads only the given commands. Rejects if the conversation no longer has the expected revision. */
export const readProjectionOfCommands = (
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

/**
 * Creates a function that reads the newest turns. Simultaneous calls share one request. A call with `isFresh` only
 * shares a request that hasn't started yet.
 */
export function createLatestProjectionReader(conversationId: string, abortSignal: AbortSignal) {
  let latest: {
    answer: Promise<ActorProjection>;
    facts: { isFresh: boolean; hasStarted: boolean };
  } | null = null;

  return (isFresh: boolean): Promise<ActorProjection> => {
    const before = latest;
    if (before && (!isFresh || (before.facts.isFresh && !before.facts.hasStarted))) {
      return before.answer;
    }
    const facts = { isFresh, hasStarted: false };
    const request = () => {
      facts.hasStarted = true;
      return withDeadline(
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
    };
    const reading = { facts, answer: before ? before.answer.then(request, request) : request() };
    latest = reading;
    const forget = () => {
      if (latest === reading) latest = null;
    };
    reading.answer.then(forget, forget);
    return reading.answer;
  };
}
