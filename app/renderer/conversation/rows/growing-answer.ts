import type { ActorSnapshot, SnapshotUnit } from '../../services/cloud/actors/actor-records';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { isSameJson } from '../actor/same-json';
import { hasAnswerText } from './apply-answer-preview';
import { buildAssistantRow, noteQueuedRepeat } from './build-assistant-row';
import { noteSteering } from './steering-prompts';
import type { TranscriptRow } from './transcript-row';

/**
 * An answer grows many times a second. All that changes with it is its own row, so the page around it is
 * drawn anew only for other news.
 */

const isSameBut = <T extends object>(one: T, other: T, ...names: (keyof T)[]) =>
  (Object.keys(other) as (keyof T)[]).every(
    (name) => names.includes(name) || Object.is(one[name], other[name]),
  );

const hasWords = (text: unknown) => typeof text === 'string' && text.trim() !== '';

/** What it says besides the words, and whether there are any. */
function withoutWords({ type, data }: SnapshotUnit): SnapshotUnit {
  if (type === 'text' || type === 'markdown') {
    return { type, data: { ...data, text: hasWords(data.text), content: hasWords(data.content) } };
  }
  if (data.kind !== 'markdown' || data.scope !== 'final') return { type, data };
  const { content } = data.data as { content?: unknown };
  return { type, data: { ...data, data: hasWords(content), revision: 0, elapsed_ms: 0 } };
}

function besidesWords({ units, ...snapshot }: ActorSnapshot) {
  const { updated_at, actor_cursor, message_revision, ...rest } = snapshot;
  return { ...rest, units: units.map(withoutWords) };
}

const isSameBesidesWords = (one: ActorCommandEntry | undefined, other: ActorCommandEntry) =>
  one === other ||
  Boolean(
    one?.snapshot &&
      other.snapshot &&
      isSameBut(one, other, 'snapshot') &&
      isSameJson(besidesWords(one.snapshot), besidesWords(other.snapshot)),
  );

/** Whether answers that had begun say more, and nothing else is new. */
export function hasOnlyMoreWords(
  drawn: ConversationActorState,
  now: ConversationActorState,
): boolean {
  return (
    isSameBut(drawn, now, 'commandsById', 'control') &&
    isSameJson({ ...drawn.control, revision: 0 }, { ...now.control, revision: 0 }) &&
    drawn.commandsById.size === now.commandsById.size &&
    [...now.commandsById].every(([id, entry]) =>
      isSameBesidesWords(drawn.commandsById.get(id), entry),
    )
  );
}

/** The row with all that its answer says at this moment. */
export function withNewestWords(
  row: TranscriptRow,
  { commandsById }: ConversationActorState,
): TranscriptRow {
  if (row.type !== 'ai' || !row.isStreaming) return row;
  const entry = commandsById.get(row.turnId);
  const newest = entry && buildAssistantRow(entry);
  // Before that, words that came ahead of the record can stand there.
  if (!newest || !hasAnswerText(newest)) return row;
  return noteSteering(row.isRepeatQueued ? noteQueuedRepeat(newest) : newest, row.steering);
}
