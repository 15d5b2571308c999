import { withDeadline } from '../../../../base/common/deadline';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';

const PATIENCE_MS = 30_000;
const NEWEST_COMMANDS = 5;

/** Only these commands, as long as the conversation stands at the revision. */
export const readScopedProjection = (
  conversationId: string,
  commandIds: string[],
  expectedRevision: number,
  ending: AbortSignal,
): Promise<ActorProjection> =>
  withDeadline(
    (signal) =>
      cloudApi.getActorConversationProjection(conversationId, {
        commandIds,
        expectedRevision,
        requireFresh: true,
        signal,
      }),
    PATIENCE_MS,
    'Scoped actor projection request timed out',
    ending,
  );

/**
 * Reads the newest turns, one request after the other. Who asks shares an answer that is on its way;
 * a fresh one must be asked for after the question came up.
 */
export function createLatestProjectionReader(conversationId: string, ending: AbortSignal) {
  let outstanding: {
    answer: Promise<ActorProjection>;
    facts: { isFresh: boolean; hasStarted: boolean };
  } | null = null;

  return (isFresh: boolean): Promise<ActorProjection> => {
    const before = outstanding;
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
        PATIENCE_MS,
        'Latest actor projection request timed out',
        ending,
      );
    };
    const reading = { facts, answer: before ? before.answer.then(request, request) : request() };
    outstanding = reading;
    const forget = () => {
      if (outstanding === reading) outstanding = null;
    };
    reading.answer.then(forget, forget);
    return reading.answer;
  };
}
