import type { PastTurn } from '../../runtime-link';
import type { Exchange } from './transcript';

/** The maximum number of characters in an agent's history. The oldest turns are left out. */
const MAX_HISTORY_LENGTH = 200_000;

/**
 * Converts a conversation's prompts and answers to the history that an agent gets. They must be in chronological order.
 */
export function buildTurnHistory(exchanges: Exchange[]): PastTurn[] {
  const turns = new Map<string, PastTurn>();
  for (const exchange of exchanges) {
    const { command_id, delivered_to, author_id, prompt, answer } = exchange;
    const turn = delivered_to ? turns.get(delivered_to) : undefined;
    if (turn) {
      turn.prompt += `\n\n${prompt}`;
      turn.author_ids?.push(author_id);
    } else if (!delivered_to) {
      const author_ids = [author_id];
      const turn = { command_id, author_ids, prompt, answer: answer ?? '' };
      turns.set(command_id, exchange.actor_origin ? { ...turn, is_result: true } : turn);
    }
  }
  const remembered: PastTurn[] = [];
  let length = 0;
  for (const turn of [...turns.values()].reverse()) {
    length += turn.prompt.length + turn.answer.length;
    if (length > MAX_HISTORY_LENGTH) break;
    remembered.unshift(turn);
  }
  return remembered;
}
