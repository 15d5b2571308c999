import { convertToSentPrompt } from '../../../base/common/sent-prompt-text';
import type { ConversationCommand } from '../../runtime-link';
import { type ActorStore, parseStoredCommand } from './actor-store';
import { TRANSCRIPT_END } from './projections';
import { getTurnAuthorId } from './turn-author';

/** With these ids the host's window tells an agent of the values that it has asked for. */
const VALUES_GIVEN = /^env-resumption:/;
/** With these it sends what an answer suggests, and names the end of that answer's id. */
const NEXT_STEP = /^next-step:([^:]+):/;
/** An answer whose suggestions are still in sight need not be the last one any more. */
const TURNS_IN_SIGHT = 3;

function suggests(snapshot: string | null, words: string): boolean {
  if (!snapshot?.includes('"prompt":')) return false;
  let isSuggested = false;
  JSON.parse(snapshot, (key, value) => {
    isSuggested ||= key === 'prompt' && typeof value === 'string' && convertToSentPrompt(value) === words;
    return value;
  });
  return isSuggested;
}

/**
 * In whose name a message of the host is taken. Where an agent has asked for values, or put words into a
 * button, it goes on for whoever it worked for then: the host has not given these orders.
 */
export function findAuthorOfHostMessage(
  store: ActorStore,
  { conversation_id: id, command_id, content }: ConversationCommand,
  hostId: string,
): string {
  const turnOfSuggestion = () => {
    const turns = store.turnsBefore(id, TRANSCRIPT_END, TURNS_IN_SIGHT);
    const idOf = (turn: (typeof turns)[number]) => parseStoredCommand(turn).command.command_id;
    const [, pressed] = NEXT_STEP.exec(command_id) ?? [];
    const words = convertToSentPrompt(content);
    // The words alone are a sign, too: they can be put into the field, and sent from there.
    const turn =
      turns.findLast((one) => pressed && idOf(one).split(':').at(-1) === pressed) ??
      turns.findLast(({ snapshot }) => suggests(snapshot, words));
    return turn ? idOf(turn) : null;
  };
  // An agent that works for another one asks in that one's chat.
  const turnId = VALUES_GIVEN.test(command_id)
    ? store.lastTurnWith(id, 'request_env_values', 'delegate_task')
    : turnOfSuggestion();
  return turnId ? getTurnAuthorId(store.authorsOf(id, turnId), hostId) : hostId;
}
