import type { PastTurn } from '../../runtime-link';
import type { Exchange } from './transcript';

/**
 * The maximum number of characters in the history that an agent gets. If there are more, the oldest turns are omitted.
 */
const MAX_HISTORY_LENGTH = 200_000;

const createPastTurn = (exchange: Exchange): PastTurn => ({
  command_id: exchange.command_id,
  author_ids: [exchange.author_id],
  prompt: exchange.prompt,
  answer: exchange.answer ?? '',
  ...(exchange.actor_origin && { is_result: true }),
});

/** Creates one entry for each turn. Steering messages become a part of the prompt of the turn that has read them. */
function groupByTurn(exchanges: Exchange[]): PastTurn[] {
  const turns = new Map<string, PastTurn>();
  for (const exchange of exchanges) {
    const steeredTurnId = exchange.delivered_to;
    if (!steeredTurnId) {
      turns.set(exchange.command_id, createPastTurn(exchange));
      continue;
    }
    const steeredTurn = turns.get(steeredTurnId);
    if (!steeredTurn) continue;
    steeredTurn.prompt += `\n\n${exchange.prompt}`;
    steeredTurn.author_ids?.push(exchange.author_id);
  }
  return [...turns.values()];
}

/** Converts prompts and answers to the history that an agent gets. `exchanges` must be in chronological order. */
export function buildTurnHistory(exchanges: Exchange[]): PastTurn[] {
  const history: PastTurn[] = [];
  let length = 0;
  for (const turn of groupByTurn(exchanges).reverse()) {
    length += turn.prompt.length + turn.answer.length;
    if (length > MAX_HISTORY_LENGTH) break;
    history.unshift(turn);
  }
  return history;
}
