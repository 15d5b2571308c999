import type { PastTurn } from '../../runtime-link';
import type { Exchange } from './transcript';

/** Older turns than these many characters reach back are left out. */
const MEMORY_LENGTH = 200_000;

/** What the agent remembers of a conversation, from its exchanges in their order. */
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
    if (length > MEMORY_LENGTH) break;
    remembered.unshift(turn);
  }
  return remembered;
}
