import type { ActorSnapshot, SnapshotUnit } from '../../services/cloud/actors/actor-records';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { isSameJson } from '../actor/same-json';
import { hasAnswerText } from './apply-answer-preview';
import { buildAssistantRow, markAnswerAsQueuedForRetry } from './build-assistant-row';
import { addPromptsSentDuringAnswer } from './steering-prompts';
import type { TranscriptRow } from './transcript-row';

const isEqualExcept = <T extends object>(a: T, b: T, ...names: (keyof T)[]) =>
  (Object.keys(b) as (keyof T)[]).every(
    (name) => names.includes(name) || Object.is(a[name], b[name]),
  );

const isNonBlank = (text: unknown) => typeof text === 'string' && text.trim() !== '';

function withoutText({ type, data }: SnapshotUnit): SnapshotUnit {
  if (type === 'text' || type === 'markdown') {
    return {
      type,
      data: { ...data, text: isNonBlank(data.text), content: isNonBlank(data.content) },
    };
  }
  if (data.kind !== 'markdown' || data.scope !== 'final') return { type, data };
  const { content } = data.data as { content?: unknown };
  return { type, data: { ...data, data: isNonBlank(content), revision: 0, elapsed_ms: 0 } };
}

function snapshotWithoutText({ units, ...snapshot }: ActorSnapshot) {
  const { updated_at, actor_cursor, message_revision, ...rest } = snapshot;
  return { ...rest, units: units.map(withoutText) };
}

const differsOnlyInText = (a: ActorCommandEntry | undefined, b: ActorCommandEntry) =>
  a === b ||
  Boolean(
    a?.snapshot &&
      b.snapshot &&
      isEqualExcept(a, b, 'snapshot') &&
      isSameJson(snapshotWithoutText(a.snapshot), snapshotWithoutText(b.snapshot)),
  );

/**
 * Whether only the text of answers has changed since the page was rendered. If so, it is enough to render the growing
 * answer's row, instead of the whole page many times a second.
 */
export function haveOnlyAnswerTextsChanged(
  renderedState: ConversationActorState,
  currentState: ConversationActorState,
): boolean {
  return (
    isEqualExcept(renderedState, currentState, 'commandsById', 'control') &&
    isSameJson(
      { ...renderedState.control, revision: 0 },
      { ...currentState.control, revision: 0 },
    ) &&
    renderedState.commandsById.size === currentState.commandsById.size &&
    [...currentState.commandsById].every(([id, entry]) =>
      differsOnlyInText(renderedState.commandsById.get(id), entry),
    )
  );
}

/**
 * Returns the row of an answer that is still being written, updated with the latest text from the conversation's state.
 */
export function withLatestAnswerText(
  row: TranscriptRow,
  { commandsById }: ConversationActorState,
): TranscriptRow {
  if (row.type !== 'ai' || !row.isStreaming) return row;
  const entry = commandsById.get(row.turnId);
  const latestRow = entry && buildAssistantRow(entry);
  // Keep the current row if the service's answer is still empty, because the row may already show streamed text.
  if (!latestRow || !hasAnswerText(latestRow)) return row;
  return addPromptsSentDuringAnswer(
    row.isRetryQueued ? markAnswerAsQueuedForRetry(latestRow) : latestRow,
    row.steering,
  );
}
