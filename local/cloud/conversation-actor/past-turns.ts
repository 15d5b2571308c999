import type { PastTurn } from '../../runtime-link';
import { answerText } from './answer-text';
import type { CommandRecord } from './records';

/** Older turns than these many characters reach back are left out. */
const MEMORY_LENGTH = 200_000;

/** What the agent remembers of a conversation: records in transcript order, oldest first. */
export function pastTurns(records: CommandRecord[]): PastTurn[] {
  const turns = new Map<string, PastTurn>();
  for (const { command, delivered_to_command_id: turnId, snapshot } of records) {
    const turn = turnId ? turns.get(turnId) : undefined;
    if (turn) turn.prompt += `\n\n${command.content}`;
    else if (!turnId) {
      turns.set(command.command_id, {
        prompt: command.content,
        answer: answerText(snapshot?.units ?? []),
      });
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
