import { getPromptTextAsSent } from '../../../base/common/sent-prompt-text';
import type { ConversationCommand } from '../../runtime-link';
import { type ActorStore, parseStoredCommand } from './actor-store';
import { TRANSCRIPT_END } from './projections';
import type { StoredCommand } from './transcript';
import { getIdOfLastCollaboratorToPrompt } from './turn-author';

/** Matches the IDs of messages that are sent when the user has entered environment variables for an agent. */
const VALUES_ENTERED_ID = /^env-resumption:/;
/**
 * Matches the IDs of prompts that the window sends when the user clicks a suggestion. Each contains the end of the ID
 * of the turn that made the suggestion.
 */
const PRESSED_SUGGESTION_ID = /^next-step:([^:]+):/;
/**
 * How many of the latest turns are searched for the suggestion that the user has clicked. The last turn may not contain
 * the suggestion.
 */
const SEARCHED_TURNS = 3;

/** Returns whether an answer suggests a prompt with this text. */
function containsSuggestion(snapshot: string | null, text: string): boolean {
  if (!snapshot?.includes('"prompt":')) return false;
  let isFound = false;
  JSON.parse(snapshot, (key, value) => {
    const isSuggestion = key === 'prompt' && typeof value === 'string';
    if (isSuggestion && getPromptTextAsSent(value) === text) isFound = true;
    return value;
  });
  return isFound;
}

/** Returns the ID of the turn whose answer suggested this prompt, or null if no recent answer did. */
function findSuggestingTurnId(store: ActorStore, prompt: ConversationCommand): string | null {
  const latestTurns = store.turnsBefore(prompt.conversation_id, TRANSCRIPT_END, SEARCHED_TURNS);
  const getTurnId = (turn: StoredCommand) => parseStoredCommand(turn).command.command_id;

  const lastPartOfTurnId = PRESSED_SUGGESTION_ID.exec(prompt.command_id)?.[1];
  if (lastPartOfTurnId) {
    const turn = latestTurns.findLast(
      (turn) => getTurnId(turn).split(':').at(-1) === lastPartOfTurnId,
    );
    if (turn) return getTurnId(turn);
  }

  // The turn that suggested this prompt wasn't found by its ID. Therefore, searches for an answer that suggests exactly
  // the prompt's text.
  const text = getPromptTextAsSent(prompt.content);
  const turn = latestTurns.findLast(({ snapshot }) => containsSuggestion(snapshot, text));
  return turn ? getTurnId(turn) : null;
}

/**
 * Returns the ID of the user who counts as the message's author. If the host clicks a suggestion, this is the user
 * whose prompt led to the suggestion.
 */
export function getOriginalRequesterId(
  store: ActorStore,
  messageFromHost: ConversationCommand,
  hostId: string,
): string {
  const { conversation_id, command_id } = messageFromHost;
  const turnId = VALUES_ENTERED_ID.test(command_id)
    ? store.lastTurnWith(conversation_id, 'request_env_values', 'delegate_task')
    : findSuggestingTurnId(store, messageFromHost);
  if (!turnId) return hostId;
  return getIdOfLastCollaboratorToPrompt(store.authorsOf(conversation_id, turnId), hostId);
}
