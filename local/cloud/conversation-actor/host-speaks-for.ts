import type { ConversationCommand } from '../../runtime-link';
import { type ActorStore, toRecord } from './actor-store';
import { END } from './projections';
import { whoseTurn } from './whose-turn';

/** With these ids the host's window tells an agent of the values that it has asked for. */
const VALUES_GIVEN = /^env-resumption:/;
/** An answer whose suggestions are still in sight need not be the last one any more. */
const TURNS_IN_SIGHT = 3;

/**
 * In whose name a message of the host is taken. Where an agent has asked for values, or put words into a
 * button, it goes on for whoever it worked for then: the host has not given these orders.
 */
export function hostSpeaksFor(
  store: ActorStore,
  { conversation_id: id, command_id, content }: ConversationCommand,
  hostId: string,
): string {
  const turnOfSuggestion = () => {
    const words = `"prompt":${JSON.stringify(content)}`;
    const turns = store.turnsBefore(id, END, TURNS_IN_SIGHT);
    const turn = turns.findLast(({ snapshot }) => snapshot?.includes(words));
    return turn ? toRecord(turn).command.command_id : null;
  };
  // An agent that works for another one asks in that one's chat.
  const turnId = VALUES_GIVEN.test(command_id)
    ? store.lastTurnWith(id, 'request_env_values', 'delegate_task')
    : turnOfSuggestion();
  return turnId ? whoseTurn(store.authorsOf(id, turnId), hostId) : hostId;
}
