/*
 * Connects a transcript row to the view of its turn. It takes the retry handler and the model
 * catalog from the transcript's actions, reduces them to a retry function for this turn and a
 * model badge, and passes both to `AssistantTurn`. Below the turn it adds a notice while a retry
 * is queued, and a card if there is a preview to open.
 */
import { useMemo } from 'react';
import type { AssistantTranscriptRow } from '../../conversation/rows/transcript-row';
import { AssistantTurn } from './assistant-turn';
import { resolveAutoModelBadge } from './auto-model-badge';
import { PreviewAvailableCard } from './preview-available-card';
import { useTranscriptActions } from './transcript-actions';

export interface AssistantMessageProps {
  message: AssistantTranscriptRow;
  /** Whether this turn is still running. */
  turnRunning?: boolean;
  showStreamingIndicator?: boolean;
  /** Opens the preview that the agent has started in this turn. Undefined if there is none. */
  onOpenPreviewArtifact?(): void;
  /** Whether the preview must be started before it can be opened. */
  isPreviewStopped?: boolean;
}

export function AssistantMessage({
  message,
  turnRunning = false,
  showStreamingIndicator = false,
  onOpenPreviewArtifact,
  isPreviewStopped,
}: AssistantMessageProps) {
  const { onRetryMessage, modelCatalog } = useTranscriptActions();
  const { turnId, autoModelSelection, isRetryQueued } = message;
  // Undefined hides the retry while one is queued. The function keeps its identity between
  // renders, because `AssistantTurn` is memoized and a new one would render it again.
  const retry = useMemo(() => {
    if (isRetryQueued || !onRetryMessage) return undefined;
    return () => onRetryMessage(turnId);
  }, [onRetryMessage, turnId, isRetryQueued]);
  // The resolver builds a new object on each call, which would also defeat that memoization.
  const autoModel = useMemo(
    () => resolveAutoModelBadge(autoModelSelection, modelCatalog),
    [autoModelSelection, modelCatalog],
  );
  return (
    <div className="chat-ai-message">
      <AssistantTurn
        row={message}
        isTurnRunning={turnRunning}
        showStreamingIndicator={showStreamingIndicator}
        autoModel={autoModel}
        onRetry={retry}
      />
      {isRetryQueued && (
        <p className="chat-ai-message__repeat" role="status">
          The agent will try again
        </p>
      )}
      {onOpenPreviewArtifact && (
        <div className="chat-ai-message__preview-artifact">
          <PreviewAvailableCard isStopped={isPreviewStopped} onOpen={onOpenPreviewArtifact} />
        </div>
      )}
    </div>
  );
}
