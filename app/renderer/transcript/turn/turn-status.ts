/*
 * Derives a turn's state and the texts for it. A final message status settles the matter, and
 * otherwise the blocks and the running flag decide. The resulting status then selects the visible
 * header and the screen reader's announcement.
 */
import type { TimelineBlock, TurnStatus } from '../../conversation/rows/timeline-block';
import type { AssistantTranscriptRow } from '../../conversation/rows/transcript-row';
import { formatElapsed } from '../../kit';

export type MessageStatus = AssistantTranscriptRow['status'];

/**
 * Statuses without an entry, such as “pending” and “streaming”, mean that the message hasn't
 * ended.
 */
const ENDINGS: Readonly<Partial<Record<NonNullable<MessageStatus>, TurnStatus>>> = {
  completed: 'completed',
  canceled: 'canceled',
  interrupted: 'steered',
  failed: 'failed',
};
const UNSUCCESSFUL: readonly unknown[] = ['failed', 'canceled', 'steered'];

const endingOf = (status?: MessageStatus) => (status ? ENDINGS[status] : undefined);

export function isTurnRunning(
  turnRunning: boolean,
  messageStatus?: MessageStatus,
  completedAt?: number | null,
): boolean {
  const isLive = turnRunning || messageStatus === 'pending' || messageStatus === 'streaming';
  // An end time or a final message status overrules a `turnRunning` flag that is still set.
  return isLive && !completedAt && !endingOf(messageStatus);
}

/** Returns the state of a turn. The blocks must be sorted by their `order`. */
export function resolveTurnStatus(
  blocks: readonly TimelineBlock[],
  running: boolean,
  messageStatus?: MessageStatus,
): TurnStatus {
  const ending = endingOf(messageStatus);
  if (ending) return ending;
  const isAtWork = ({ status }: TimelineBlock) => status === 'running' || status === 'paused';
  // Only the last block that is running or paused counts: “paused, running” isn't paused, but
  // “running, paused” is. This precedes the running flag, which would otherwise hide the pause.
  if (blocks.findLast(isAtWork)?.status === 'paused') return 'paused';
  if (running) return 'running';
  // Completed blocks are passed over, so “failed, completed” still gives “failed”.
  return blocks.findLast(({ status }) => UNSUCCESSFUL.includes(status))?.status ?? 'completed';
}

const TEXTS: Readonly<Record<TurnStatus, { header: string; live: string }>> = {
  running: { header: 'Working for', live: 'Assistant is working' },
  // The agent is waiting before it repeats a failed request.
  paused: { header: 'Working for', live: 'Assistant will try again soon' },
  canceled: { header: 'Canceled after', live: 'Assistant work canceled' },
  steered: { header: 'Steered after', live: 'Assistant was steered' },
  failed: { header: 'Failed after', live: 'Assistant work failed' },
  completed: { header: 'Worked for', live: 'Assistant finished working' },
};

export const turnStatusHeaderText = (status: TurnStatus, duration: string): string =>
  `${TEXTS[status].header} ${duration || 'time unavailable'}`;

export const turnStatusLiveText = (status: TurnStatus): string => TEXTS[status].live;

/** Returns the duration of a turn that has ended. */
export const turnDurationText = (startedAt?: number | null, completedAt?: number | null): string =>
  startedAt && completedAt && Number.isFinite(completedAt - startedAt)
    ? formatElapsed(completedAt - startedAt)
    : '';
