import { isAwaitingPermission } from '../../../../base/common/permission-status';
import {
  listToolCalls,
  type TimelineBlock,
  type ToolCall,
} from '../../conversation/rows/timeline-block';
import type {
  ActorTurnError,
  AssistantTranscriptRow,
  FinalAnswerBlock,
  TranscriptRow,
} from '../../conversation/rows/transcript-row';
import { isRunningToolCall } from '../turn/tool-call-kind';
import { type AssistantErrorInfo, assistantErrorFromText } from './assistant-error';

/** A text in the agent's response. If the user quotes the text, the quote contains its block ID. */
export interface TurnText extends FinalAnswerBlock {
  /** Whether to check the answer's text for an error message, because some errors arrive as an ordinary answer. */
  mayTellError: boolean;
}

export interface TurnView {
  isLive: boolean;
  /** Whether the agent is waiting for the user's permission. */
  isAsked: boolean;
  /** The steps of the agent before its answer. */
  progressBlocks: TimelineBlock[];
  texts: TurnText[];
  hasAnswer: boolean;
  error: AssistantErrorInfo | null;
  canRetry: boolean;
  /** Whether the turn was completed and has any content. */
  isCompleted: boolean;
}

const ENDED: readonly unknown[] = ['completed', 'canceled', 'interrupted', 'failed'];

type AnswerText = NonNullable<AssistantTranscriptRow['answerText']>;

const idFor = (name: string, messageId: string | null) =>
  messageId ? `${name}:${messageId}` : name;

function answerTexts({ text, blocks }: AnswerText, messageId: string | null): TurnText[] {
  if (blocks.length > 0) return blocks.map((block) => ({ ...block, mayTellError: false }));
  if (!text.trim()) return [];
  const blockId = idFor('assistant-final-answer', messageId);
  return [{ blockId, sourceKind: 'assistant_markdown', text, mayTellError: true }];
}

function plainTexts({ content, messageId }: AssistantTranscriptRow): TurnText[] {
  if (!content.trim()) return [];
  const blockId = idFor('assistant-legacy-content', messageId);
  return [{ blockId, sourceKind: 'assistant_markdown', text: content, mayTellError: true }];
}

/** Returns the visible parts of a running or finished turn. */
export function createTurnView(row: AssistantTranscriptRow, isTurnRunning: boolean): TurnView {
  const { status, completedAt, messageId, answerText, timelineBlocks } = row;
  const isLive = isTurnRunning && completedAt === null && !ENDED.includes(status);
  const blocks = timelineBlocks ?? [];
  const answer = answerText ? answerTexts(answerText, messageId) : [];
  // The IDs of the answer's blocks, used to leave these blocks out of `progressBlocks`.
  const answerIds = new Set(answer.map(({ blockId }) => blockId));
  const texts = [...plainTexts(row), ...answer];

  const needsPermission = (call: ToolCall) =>
    isRunningToolCall(call) && isAwaitingPermission(call.status_text);
  const hasContent = blocks.length > 0 || texts.length > 0;
  const hasSucceeded = !isLive && (status === null || status === 'completed');

  const turnError: Partial<ActorTurnError> = row.assistantError ?? {};
  const { code, message, retryable, suggestedAction, resetAt } = turnError;
  return {
    isLive,
    isAsked: isLive && listToolCalls(blocks).some(needsPermission),
    progressBlocks: blocks.filter(({ block_id }) => !answerIds.has(block_id)),
    texts,
    hasAnswer: answer.length > 0,
    error: assistantErrorFromText(message, code, { retryable, suggestedAction, resetAt }),
    canRetry: retryable !== false || suggestedAction === 'retry',
    isCompleted: hasSucceeded && hasContent,
  };
}

export function latestActivityLabel(blocks: readonly TimelineBlock[] | null): string {
  const calls = listToolCalls((blocks ?? []).filter(({ kind }) => kind === 'assistant_trace'));
  const labeledCalls = calls.filter(({ activity_label }) => activity_label?.trim());
  const call = labeledCalls.findLast(isRunningToolCall) ?? labeledCalls.at(-1);
  if (call?.status && !isRunningToolCall(call)) return 'Thinking';
  return call?.activity_label ?? '';
}

/** Returns whether an answer already contains text. */
export function hasRenderableAssistantContent(row: TranscriptRow): row is AssistantTranscriptRow {
  if (row.type !== 'ai') return false;
  const blockTexts = (row.timelineBlocks ?? []).flatMap(({ kind, data, groups }) => {
    if (kind === 'assistant_trace') return (groups ?? []).map(({ narration }) => narration);
    return kind === 'markdown' || kind === 'summary' ? [data?.content] : [];
  });
  return [row.content, row.answerText?.text, ...blockTexts].some((text) => text?.trim());
}
