/*
 * Chooses the component for a transcript row by its type: a user prompt, an agent answer or a
 * notice. The row's content is rendered inside an error boundary, and the props other than
 * `message` reach the answer only. After rendering, an effect reports the turn to the turn timing
 * if the answer already has text.
 */
import { memo, useEffect } from 'react';
import type { NoticeTranscriptRow, TranscriptRow } from '../../conversation/rows/transcript-row';
import { RenderErrorBoundary } from '../render-error-boundary';
import { recordTurnFirstRender } from '../turn-timing';
import { AssistantMessage, type AssistantMessageProps } from './assistant-message';
import { hasRenderableAssistantContent } from './create-turn-view';
import { ModelChangeNotice, TranscriptNotice } from './transcript-notice';
import { UserMessage } from './user-message';
import './chat-message-row.css';

function Notice({ notice }: Pick<NoticeTranscriptRow, 'notice'>) {
  if (notice.kind === 'model-change') {
    // `||` rather than `??`, so that an empty label is replaced too.
    return <ModelChangeNotice label={notice.label || 'Unknown model'} provider={notice.provider} />;
  }
  return <TranscriptNotice alertId="context-compacted">Context compacted</TranscriptNotice>;
}

export interface ChatMessageRowProps extends Omit<AssistantMessageProps, 'message'> {
  message: TranscriptRow;
}

/** Shows one row of the transcript. Its actions come from `useTranscriptActions`. */
export const ChatMessageRow = memo(function ChatMessageRow({
  message,
  ...answer
}: ChatMessageRowProps) {
  // Runs again whenever the row object changes, so a streaming answer is reported as soon as it
  // has more than whitespace. Later changes report the same turn again.
  useEffect(() => {
    if (hasRenderableAssistantContent(message)) recordTurnFirstRender(message.turnId);
  }, [message]);

  return (
    <div className={`chat-message-row chat-message-row--${message.type}`}>
      <RenderErrorBoundary of={message}>
        {message.type === 'user' && <UserMessage row={message} />}
        {message.type === 'ai' && <AssistantMessage message={message} {...answer} />}
        {message.type === 'notice' && <Notice notice={message.notice} />}
      </RenderErrorBoundary>
    </div>
  );
});
