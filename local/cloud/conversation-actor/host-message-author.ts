import { convertToSentPrompt } from '../../../base/common/sent-prompt-text';
import type { ConversationCommand } from '../../runtime-link';
import { type ActorStore, parseStoredCommand } from './actor-store';
import { TRANSCRIPT_END } from './projections';
import { getTurnAuthorId } from './turn-author';

/**
 * Matches the IDs of messages that the host's window sends after the user has entered the environment values that an
 * agent requested.
 */
const VALUES_ENTERED_ID = /^env-resumption:/;
/**
 * Matches the IDs of prompts that the window sends when the user clicks a suggestion. They contain the end of the ID of
 * the turn that made the suggestion.
 */
const PRESSED_SUGGESTION_ID = /^next-step:([^:]+):/;
/** How many of the latest turns are searched for a suggestion. The user can still click it after further turns. */
const SEARCHED_TURNS = 3;

function suggests(snapshot: string | null, text: string): boolean {
  if (!snapshot?.includes('"prompt":')) return false;
  let isSuggested = false;
  JSON.parse(snapshot, (key, value) => {
    isSuggested ||=
      key === 'prompt' && typeof value === 'string' && convertToSentPrompt(value) === text;
    return value;
  });
  return isSuggested;
}

/**
 * Returns the ID of the user for whom a message from the host is carried out. Usually, this is the host. But if the
 * host clicks an agent's suggestion or enters values for it, it is the user for whom that agent has worked.
 */
export function findAuthorOfHostMessage(
  store: ActorStore,
  { conversation_id: id, command_id, content }: ConversationCommand,
  hostId: string,
): string {
  const findSuggestingTurn = () => {
    const turns = store.turnsBefore(id, TRANSCRIPT_END, SEARCHED_TURNS);
    const idOf = (turn: (typeof turns)[number]) => parseStoredCommand(turn).command.command_id;
    const [, idEnd] = PRESSED_SUGGESTION_ID.exec(command_id) ?? [];
    const text = convertToSentPrompt(content);
    // Also finds suggestions by their text, because the user can copy one into the prompt field and send it from there.
    const turn =
      turns.findLast((one) => idEnd && idOf(one).split(':').at(-1) === idEnd) ??
      turns.findLast(({ snapshot }) => suggests(snapshot, text));
    return turn ? idOf(turn) : null;
  };
  // The request for values may come from a subagent, but the window shows it in the chat of the agent that started it.
  const turnId = VALUES_ENTERED_ID.test(command_id)
    ? store.lastTurnWith(id, 'request_env_values', 'delegate_task')
    : findSuggestingTurn();
  return turnId ? getTurnAuthorId(store.authorsOf(id, turnId), hostId) : hostId;
}
