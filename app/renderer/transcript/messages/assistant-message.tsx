import { useMemo } from 'react';
import type { AssistantTranscriptRow } from '../../conversation/rows/transcript-row';
import { AssistantTurn } from './assistant-turn';
import { resolveAutoModelBadge } from './auto-model-badge';
import { PreviewAvailableCard } from './preview-available-card';
import { useTranscriptActions } from './transcript-actions';

export interface AssistantMessageProps {
  message: AssistantTranscriptRow;
  /** The turn is the one under way. */
  turnRunning?: boolean;
  showStreamingIndicator?: boolean;
  /** Given where the turn left something to look at. */
  onOpenPreviewArtifact?(): void;
  /** It is to be started first. */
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
  const { turnId, autoModelSelection, isRepeatQueued } = message;
  const retry = useMemo(
    () => (isRepeatQueued ? undefined : onRetryMessage && (() => onRetryMessage(turnId))),
    [onRetryMessage, turnId, isRepeatQueued],
  );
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
      {isRepeatQueued && (
        <p className="chat-ai-message__repeat" role="status">
          Queued to run again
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
