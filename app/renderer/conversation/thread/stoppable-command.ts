import type { ConversationActorState } from '../actor/actor-state';
import type { TranscriptRow } from '../rows/transcript-row';

function runningCommandId(
  { control, commandsById }: ConversationActorState,
  rows: readonly TranscriptRow[],
): string | null {
  if (control?.phase !== 'running' && control?.phase !== 'stopping') return null;
  if (control.active_command_id) return control.active_command_id;
  const streaming = rows.filter((row) => row.type === 'ai').filter((row) => row.isStreaming);
  const newestIn = (state: 'processing' | 'pending') =>
    streaming.findLast(({ turnId }) => commandsById.get(turnId)?.state === state);
  return (newestIn('processing') ?? newestIn('pending'))?.turnId ?? null;
}

function firstUnansweredId({ commandsById }: ConversationActorState): string | null {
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

/** What a Stop ends: the running turn, else the first prompt that is still on its way. */
export const resolveStoppableCommandId = (
  state: ConversationActorState,
  rows: readonly TranscriptRow[],
): string | null => runningCommandId(state, rows) ?? firstUnansweredId(state);
