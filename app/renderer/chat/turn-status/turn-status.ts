import type { AssistantTranscriptRow, TranscriptRow } from '../../conversation/rows/transcript-row';
import type { TurnPreparation } from '../../conversation/sending/submission-inputs';
import { latestActivityLabel } from '../../transcript/messages/create-turn-view';
import { currentActivityLabel } from '../../transcript/turn/current-activity-label';
import { ongoingVerb } from '../../transcript/turn/tool-verb';

export interface TurnStatusFacts {
  rows: readonly TranscriptRow[];
  /** Whether a turn is running or being prepared. */
  isRunning: boolean;
  isStopping: boolean;
  pendingTurn: Pick<TurnPreparation, 'goal' | 'startedAt'> | null;
}

export interface TurnStatus {
  state: 'running' | 'failed' | 'canceled' | 'completed';
  /** What the agent is doing. If this is unknown, the text of the prompt. */
  activity: string;
  answer: string;
  failure: string;
  startedAt: number | null;
  completedAt: number | null;
}

const toSingleLine = (text: string) => text.replace(/\s+/g, ' ').trim();

function findLastAnswer(rows: readonly TranscriptRow[]): AssistantTranscriptRow | undefined {
  const lastRow = rows.findLast(({ type }) => type !== 'notice');
  return lastRow?.type === 'ai' ? lastRow : undefined;
}

/** Summarizes the last turn for a user who can't see the transcript. */
export function getTurnStatus(facts: TurnStatusFacts): TurnStatus {
  const { rows, isRunning, isStopping, pendingTurn } = facts;
  const row = pendingTurn ? undefined : findLastAnswer(rows);
  const failure = row?.assistantError?.message?.trim() ?? '';
  const prompt = rows.findLast(({ type }) => type === 'user')?.content ?? '';
  const goal = toSingleLine(pendingTurn?.goal ?? prompt);
  const blocks = row?.timelineBlocks ?? [];
  const label = isRunning
    ? ongoingVerb(latestActivityLabel(blocks)) || currentActivityLabel(blocks, true)
    : '';
  const ending = row?.status === 'canceled' ? 'canceled' : 'completed';
  return {
    state: isRunning ? 'running' : failure ? 'failed' : ending,
    activity: isStopping ? 'Stopping…' : label.trim() || goal || 'Working…',
    answer: (row?.answerText?.text || row?.content || '').trim(),
    failure: isRunning ? '' : failure,
    startedAt: pendingTurn?.startedAt ?? row?.startedAt ?? null,
    completedAt: row?.completedAt ?? null,
  };
}
