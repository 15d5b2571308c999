/*
 * Lays out one agent response from top to bottom: progress, answer texts, prompts sent during the
 * turn that belong to no block, the error, the working indicator and the footer. `createTurnView`
 * derives from the row and the running flag whether the turn is live, which texts and error it has
 * and whether it can be retried, and the other parts follow that result. The footer and the
 * selection bubble wait until the turn is no longer live, while the indicator needs a live turn
 * without an answer.
 */
import { memo, useMemo, useRef, useState } from 'react';
import type { AssistantTranscriptRow } from '../../conversation/rows/transcript-row';
import { WorkingIndicator } from '../../kit';
import { SelectionBubble } from '../../quotes/selection-bubble';
import { codingAgentsOfTurn } from '../turn/find-coding-agents';
import { MessageQuickActions } from '../turn/message-quick-actions';
import type { AutoModel } from '../turn/model-explanations';
import { ResponseModelBadges } from '../turn/response-model-badges';
import { toPresentParticiple } from '../turn/tool-verb';
import { TurnProgress } from '../turn/turn-progress';
import { resolveTurnStatus } from '../turn/turn-status';
import { AnswerStream } from './answer-stream';
import { AssistantErrorCard } from './assistant-error-card';
import { createTurnView, latestActivityLabel } from './create-turn-view';
import { PromptSentDuringTurn } from './steering-prompt';
import { useTranscriptActions } from './transcript-actions';
import './assistant-turn.css';

/** Returns what the agent is doing. Keeps the last label if an update of the turn contains none. */
function useActivityLabel({ timelineBlocks }: AssistantTranscriptRow, isLive: boolean): string {
  const [lastLabel, setLastLabel] = useState('');
  // An empty result falls back to the previous label, so the indicator doesn't flicker between
  // updates. Once the turn isn't live, the label is cleared, and a later run can't start with an
  // old one.
  const label = isLive ? toPresentParticiple(latestActivityLabel(timelineBlocks)) || lastLabel : '';
  // Setting state during rendering makes React render again at once with the new value. The
  // comparison is what ends this: the next pass computes the same label and sets nothing.
  if (label !== lastLabel) setLastLabel(label);
  // A pause wins over the label, but comes after the label has been stored, so the label is still
  // there when the turn continues.
  if (isLive && resolveTurnStatus(timelineBlocks ?? [], true) === 'paused') return 'Waiting';
  return label || (timelineBlocks?.length ? 'Thinking' : 'Churning');
}

interface AssistantTurnProps {
  row: AssistantTranscriptRow;
  isTurnRunning: boolean;
  showStreamingIndicator: boolean;
  /**
   * Keep this object's identity between renders as well, for the same reason as with `onRetry`.
   */
  autoModel: AutoModel | null;
  /** Pass the same function each time, because a new one makes this component render again. */
  onRetry?: () => Promise<void>;
}

/** Shows the agent's response to a prompt: its steps, the answer and possible errors. */
export const AssistantTurn = memo(function AssistantTurn({
  row,
  isTurnRunning,
  showStreamingIndicator,
  autoModel,
  onRetry,
}: AssistantTurnProps) {
  const actions = useTranscriptActions();
  const { onOpenSettings, onAddSelectedTextPill, onUpdateSelectedTextComment } = actions;
  const { messageId, timelineBlocks, startedAt, turnId } = row;
  // For a row that was sent, both handlers are undefined, and the error card gets no way to edit
  // or dismiss the prompt.
  const { onDismissPrompt, onEditPrompt } = row.isUnsent ? actions : {};
  const turn = useRef<HTMLDivElement>(null);
  const view = useMemo(() => createTurnView(row, isTurnRunning), [row, isTurnRunning]);
  const { isLive, isAsked, texts, hasAnswer, error } = view;
  const activity = useActivityLabel(row, isLive);
  // The progress, the answer texts and the error card all receive this value, so they agree on
  // whether a retry is possible. Editing is offered in the card when the view allows no retry.
  const retry = view.canRetry ? onRetry : undefined;
  const codingAgents = useMemo(() => codingAgentsOfTurn(timelineBlocks ?? []), [timelineBlocks]);
  // A failed turn isn't completed, but still gets a footer if it has a model badge or coding
  // agents to show.
  const hasFooter = !isLive && (view.isCompleted || autoModel !== null || codingAgents.length > 0);

  return (
    <div ref={turn} className="assistant-turn">
      <TurnProgress
        blocks={view.progressBlocks}
        startedAt={startedAt}
        completedAt={row.completedAt}
        hasFollowingOutput={texts.length > 0 || error !== null}
        turnRunning={isLive}
        isAsked={isAsked}
        messageStatus={row.status ?? undefined}
        steering={row.steering}
        artifactMetadata={row.artifactMetadata}
        onRetry={retry}
      />
      {texts.map((text, index) => (
        <AnswerStream
          // biome-ignore lint/suspicious/noArrayIndexKey: a text keeps its position, but its ID can change
          key={index}
          text={text}
          isStreaming={isLive}
          onRetry={retry}
        />
      ))}
      {row.steering?.map(
        ({ prompt, blockId }) =>
          blockId === null && <PromptSentDuringTurn key={prompt.rowId} prompt={prompt} />,
      )}
      {error && (
        <AssistantErrorCard
          parsed={error}
          onOpenSettings={onOpenSettings}
          onRetry={retry}
          onEdit={onEditPrompt && !view.canRetry ? () => void onEditPrompt(turnId) : undefined}
          onDismiss={onDismissPrompt && (() => onDismissPrompt(turnId))}
        />
      )}
      {isLive && !isAsked && showStreamingIndicator && !hasAnswer && (
        <WorkingIndicator startedAt={startedAt} label={`${activity}…`} />
      )}
      {hasFooter && (
        <footer className="assistant-response-footer">
          {view.isCompleted && (
            <MessageQuickActions timelineBlocks={timelineBlocks ?? []} createdAt={row.createdAt} />
          )}
          <ResponseModelBadges autoModel={autoModel} codingAgents={codingAgents} />
        </footer>
      )}
      {!isLive && messageId && onAddSelectedTextPill && (
        <SelectionBubble
          messageId={messageId}
          containerRef={turn}
          onAddSelectedTextPill={onAddSelectedTextPill}
          onUpdateSelectedTextComment={onUpdateSelectedTextComment}
        />
      )}
    </div>
  );
});
