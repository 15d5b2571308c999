/*
 * Turns one command of the conversation's state into the row that shows its answer.
 * `buildAssistantRow` answers from a cache keyed by the entry and calls `createRow` on a miss,
 * which combines blocks, text, error, status and times. Two other functions derive copies of a
 * built row, each cached by the row it came from. Unchanged input thus keeps giving identical
 * objects, so rows can be compared by reference.
 */
import type { ActorSnapshot } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { autoModelSelectionOf, requestTurnIdOf } from '../actor/actor-command';
import type { ActorCommandEntry, ActorCommandState } from '../actor/actor-state';
import { artifactMetadataFromBlocks, finalAnswerText } from './final-answer';
import { parseNextActions } from './next-actions';
import { parseTimestamp } from './parse-timestamp';
import { parseRoutingDecision } from './routing-decision';
import type { TimelineBlock } from './timeline-block';
import type { AssistantTranscriptRow } from './transcript-row';
import { getTurnError } from './turn-error';

type Status = AssistantTranscriptRow['status'];

/**
 * A stored null means that the entry has no row, while `undefined` means that it was not built
 * yet. Entries must be replaced rather than changed in place, or an outdated row would be
 * returned.
 */
const rowCache = new WeakMap<ActorCommandEntry, AssistantTranscriptRow | null>();

const STATUSES: Readonly<Partial<Record<ActorCommandState, Status>>> = {
  processed: 'completed',
  submission_failed: 'failed',
  failed: 'failed',
  interrupted: 'interrupted',
  canceled: 'canceled',
};

const isUnfinished = (status: Status | undefined) =>
  status === undefined || status === null || status === 'pending' || status === 'streaming';

/**
 * A finished status in the snapshot wins. Otherwise the command's state decides if `STATUSES`
 * lists it: a snapshot that still says 'streaming' under a `processed` command gives 'completed',
 * but under a `processing` command it stays 'streaming'.
 */
function statusOf({ snapshot, state }: ActorCommandEntry): Status {
  const snapshotStatus = snapshot?.status;
  return (isUnfinished(snapshotStatus) ? STATUSES[state] : undefined) ?? snapshotStatus ?? null;
}

/** Creates the block that is shown in place of an answer if the prompt could not be sent. */
const failedSubmission = (commandId: string): TimelineBlock => ({
  block_id: `${commandId}:submission-failed`,
  kind: 'assistant_trace',
  revision: 1,
  order: 0,
  scope: 'intermediate',
  status: 'failed',
  started_at: null,
  completed_at: null,
  elapsed_ms: 0,
  groups: [],
});

const unitsOf = (snapshot: ActorSnapshot | null, ...types: string[]) =>
  (snapshot?.units ?? []).filter(({ type }) => types.includes(type)).map(({ data }) => data ?? {});

function blocksOf({ command, state, snapshot }: ActorCommandEntry): TimelineBlock[] {
  // Units without a string id or a numeric `order` are dropped, because `order` is the sort key
  // below.
  const blocks = unitsOf(snapshot, 'timeline_block').filter(
    ({ block_id, order }) => typeof block_id === 'string' && typeof order === 'number',
  ) as unknown as TimelineBlock[];
  const failed = state === 'submission_failed' ? [failedSubmission(command.command_id)] : [];
  // The sort is stable, so the failure block, which has order 0 and comes first here, also stays
  // ahead of a stored block with order 0.
  return [...failed, ...blocks].sort((a, b) => a.order - b.order);
}

/**
 * Parts are joined without a separator, so units must bring their own spaces: 'One ' and 'two'
 * give 'One two'. `content` counts only where `text` is null or missing.
 */
const textOf = (snapshot: ActorSnapshot | null) =>
  unitsOf(snapshot, 'text', 'markdown')
    .map(({ text, content }) => text ?? content)
    .filter((text) => typeof text === 'string')
    .join('');

/**
 * The start falls back from the turn's start to the prompt's time, then to the snapshot's last
 * update, then to 0. The end is the start plus the elapsed time, and stays null while the answer
 * is unfinished or has no finite duration. A prompt that could not be sent ends at the time of the
 * failure instead.
 */
function timesOf(entry: ActorCommandEntry, status: Status) {
  const { command, snapshot, state, turnElapsedMs, submissionFailedAt } = entry;
  const updatedAt = parseTimestamp(snapshot?.updated_at);
  const askedAt = parseTimestamp(command.created_at) ?? updatedAt ?? 0;
  const startedAt = parseTimestamp(entry.turnStartedAt) ?? askedAt;
  let completedAt: number | null = null;
  if (state === 'submission_failed') {
    completedAt = submissionFailedAt;
  } else if (!isUnfinished(status) && Number.isFinite(turnElapsedMs)) {
    completedAt = startedAt + Number(turnElapsedMs);
  }
  return { createdAt: updatedAt ?? askedAt, startedAt, completedAt };
}

function createRow(entry: ActorCommandEntry): AssistantTranscriptRow | null {
  const { command, state, snapshot, submissionError, submissionFailure } = entry;
  const { command_id } = command;
  const isStreaming = state === 'submitting' || state === 'pending' || state === 'processing';
  const blocks = blocksOf(entry);
  const text = textOf(snapshot);
  const turnError = getTurnError(snapshot);
  const errorText = submissionError || turnError.text;
  const hasBlocks = blocks.length > 0;
  // A streaming command keeps its row even while it is empty, because `applyAnswerPreview` can
  // fill in only rows that exist.
  if (!isStreaming && !hasBlocks && !text && !errorText) return null;

  const assistantError = turnError.error ?? submissionFailure;
  // Avoids showing text twice: leaves out the error text if `assistantError` already shows it, and the answer's text if
  // the blocks contain it.
  let content = [text, errorText].filter(Boolean).join('\n\n');
  if (assistantError) content = text;
  else if (hasBlocks) content = errorText;
  const status = statusOf(entry);
  // The last of these units supplies the actions, but one unit is enough to set
  // `hasPersistedNextActionsUnit`, whatever the parser makes of it.
  const suggestions = unitsOf(snapshot, 'next_actions');
  return {
    type: 'ai',
    rowId: getAnswerRowId(command_id),
    turnId: command_id,
    requestTurnId: requestTurnIdOf(entry),
    messageId: entry.assistantMessageId || null,
    status,
    isStreaming,
    content,
    streamingMessages:
      !hasBlocks && text ? [{ type: 'stream', message_type: 'text', content, sequence: 0 }] : null,
    timelineBlocks: hasBlocks ? blocks : null,
    answerText: hasBlocks ? finalAnswerText(blocks) : null,
    artifactMetadata: artifactMetadataFromBlocks(blocks),
    assistantError,
    isUnsent: state === 'submission_failed',
    ...timesOf(entry, status),
    routingDecision: parseRoutingDecision(snapshot?.metadata?.routing_decision),
    autoModelSelection: autoModelSelectionOf(command),
    nextActions: parseNextActions(suggestions.at(-1), command_id),
    hasPersistedNextActionsUnit: suggestions.length > 0,
  };
}

export const getAnswerRowId = (commandId: string): string => `command:${commandId}:assistant`;

const withQueuedRepeat = new WeakMap<AssistantTranscriptRow, AssistantTranscriptRow>();

/** Marks an answer whose turn will be repeated, so that the user can't request that again. */
export function markAnswerAsQueuedForRetry(answer: AssistantTranscriptRow): AssistantTranscriptRow {
  const marked = withQueuedRepeat.get(answer) ?? { ...answer, isRetryQueued: true };
  withQueuedRepeat.set(answer, marked);
  return marked;
}

const withAutoModel = new WeakMap<AssistantTranscriptRow, AssistantTranscriptRow>();

/**
 * The cache is keyed by the row alone, so callers must pass the same model for the same row: a
 * later call gets the first copy back.
 */
export function addAutomaticallySelectedModel(
  answerRow: AssistantTranscriptRow,
  selectedModel: ModelSelection,
): AssistantTranscriptRow {
  const noted = withAutoModel.get(answerRow) ?? { ...answerRow, autoModelSelection: selectedModel };
  withAutoModel.set(answerRow, noted);
  return noted;
}

/**
 * Returns the row of a command's answer, or null if there is nothing to show. The same entry always gets the same row.
 */
export function buildAssistantRow(entry: ActorCommandEntry): AssistantTranscriptRow | null {
  const row = rowCache.get(entry);
  if (row !== undefined) return row;
  const built = createRow(entry);
  rowCache.set(entry, built);
  return built;
}
