import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import type { AssistantTranscriptRow, TranscriptRow } from '../../conversation/rows/transcript-row';
import type { TurnPreparation } from '../../conversation/sending/submission-inputs';
import { latestActivityLabel } from '../../transcript/messages/create-turn-view';
import { currentActivityLabel } from '../../transcript/turn/current-activity-label';
import { toPresentParticiple } from '../../transcript/turn/tool-verb';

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

function describeCurrentStep(blocks: readonly TimelineBlock[]): string {
  const description =
    toPresentParticiple(latestActivityLabel(blocks)) || currentActivityLabel(blocks, true);
  return description.trim();
}

function getState(isRunning: boolean, failure: string, isCanceled: boolean): TurnStatus['state'] {
  if (isRunning) return 'running';
  if (failure) return 'failed';
  return isCanceled ? 'canceled' : 'completed';
}

/** Summarizes the last turn for a user who can't see the transcript. */
export function getTurnStatus(facts: TurnStatusFacts): TurnStatus {
  const { rows, isRunning, isStopping, pendingTurn } = facts;
  // While a new turn is being prepared, the last answer in the list belongs to an earlier turn, so it is ignored.
  const answer = pendingTurn ? undefined : findLastAnswer(rows);
  const failure = answer?.assistantError?.message?.trim() ?? '';
  const answerText = answer?.answerText?.text || answer?.content || '';
  const lastPrompt = rows.findLast(({ type }) => type === 'user');
  const goal = toSingleLine(pendingTurn?.goal ?? lastPrompt?.content ?? '');
  const currentStep = isRunning ? describeCurrentStep(answer?.timelineBlocks ?? []) : '';
  return {
    state: getState(isRunning, failure, answer?.status === 'canceled'),
    activity: isStopping ? 'Stopping…' : currentStep || goal || 'Working…',
    answer: answerText.trim(),
    failure: isRunning ? '' : failure,
    startedAt: pendingTurn?.startedAt ?? answer?.startedAt ?? null,
    completedAt: answer?.completedAt ?? null,
  };
}
