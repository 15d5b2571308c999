/*
 * Picks the target of a stop from the actor state and the transcript rows. The rows matter only if
 * the control record is running or stopping but names no active command.
 */
import type { ConversationActorState } from '../actor/actor-state';
import type { TranscriptRow } from '../rows/transcript-row';

function findRunningCommandId(
  { control, commandsById }: ConversationActorState,
  rows: readonly TranscriptRow[],
): string | null {
  if (control?.phase !== 'running' && control?.phase !== 'stopping') return null;
  if (control.active_command_id) return control.active_command_id;
  const streaming = rows.filter((row) => row.type === 'ai').filter((row) => row.isStreaming);
  // The search starts at the end, so the latest row wins. Its command must still be in
  // `commandsById`.
  const newestIn = (state: 'processing' | 'pending') =>
    streaming.findLast(({ turnId }) => commandsById.get(turnId)?.state === state);
  // With `a` processing and a later `b` pending, the result is `a`.
  return (newestIn('processing') ?? newestIn('pending'))?.turnId ?? null;
}

function findFirstUnacknowledgedId({ commandsById }: ConversationActorState): string | null {
  // A null `actorSequence` means that the command has no place in the actor's order yet, so
  // `localOrdinal` decides which is first.
  const [first] = [...commandsById.values()]
    .filter(
      ({ state, actorSequence, command }) =>
        state === 'submitting' &&
        actorSequence === null &&
        (command.kind === 'send' || command.kind === 'interrupt'),
    )
    .sort((a, b) => a.localOrdinal - b.localOrdinal);
  return first?.command.command_id ?? null;
}

/**
 * Returns the ID of the command that the Stop button ends: the running turn, or else the first prompt that is still
 * being sent.
 */
export const resolveStoppableCommandId = (
  state: ConversationActorState,
  rows: readonly TranscriptRow[],
): string | null => findRunningCommandId(state, rows) ?? findFirstUnacknowledgedId(state);
