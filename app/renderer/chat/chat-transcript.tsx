/*
 * Lays out the scrolling part of a chat: landing, rows, footer and status notices in one
 * container, with a minimap and a button to the end beside it. Rows are drawn by the renderRow
 * function from the props, while scrolling and paging come from the session's viewport and
 * history. Until the viewport is ready, a loader can stand in for the transcript, which stays
 * mounted meanwhile so that its refs remain attached.
 */
import { ArrowDown, LoaderCircle } from 'lucide-react';
import { type ReactNode, useCallback } from 'react';
import { withLatestAnswerText } from '../conversation/rows/answer-text-changes';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { Icon } from '../kit';
import { ChatViewportLatestButton } from '../transcript/scrolling/chat-latest-button';
import { ChatMessageList } from '../transcript/scrolling/chat-message-list';
import { ConversationMinimap } from '../transcript/scrolling/conversation-minimap';
import { useIsViewportReady } from '../transcript/scrolling/use-chat-viewport';
import { ChatFetchStatus } from './chat-fetch-status';
import { ConnectionInterruptedNotice } from './connection-interrupted-notice';
import type { ChatSession } from './use-chat-session';

interface ChatTranscriptProps {
  /**
   * Null for a new chat, which is therefore never hidden behind the loader.
   */
  conversationId: string | null;
  session: Pick<ChatSession, 'thread' | 'viewport' | 'history'>;
  /** The messages, and notices such as a change of the model. */
  rows: readonly TranscriptRow[];
  renderRow(row: TranscriptRow, index: number): ReactNode;
  /** Shown at the beginning of an empty chat. */
  landing: ReactNode;
  /** Shown below the messages. */
  footer: ReactNode;
  /** Whether a turn is running and its progress can be shown. */
  isWorking: boolean;
  isLoadingTurnMessages: boolean;
  isConnectionInterrupted: boolean;
}

/** Shown until the transcript is visible. */
function ViewportLoader({ isLoading }: { isLoading: boolean }) {
  // The loader can outlast the fetch: isFetched turns true when loading ends, but the viewport may
  // not be ready yet.
  return (
    <div className="chat-viewport-loader">
      <ChatFetchStatus showSkeleton isFetched={!isLoading} />
    </div>
  );
}

/** Shows the messages of a chat, with a minimap and a button that scrolls to the end. */
export function ChatTranscript(props: ChatTranscriptProps) {
  const { conversationId, session, rows, landing, isWorking } = props;
  const { thread, viewport, history } = session;
  const { scrollState, messagesContainerRef, followLatest } = viewport;
  const isViewportReady = useIsViewportReady(viewport.viewport);
  const { navigateToSection } = viewport;
  const isEmpty = rows.length === 0;
  // Only an existing conversation without a cached copy is hidden. With a ready viewport and
  // loading still under way, 0 rows keep it hidden and the first row reveals it. Once loading has
  // ended, 0 rows are shown as an empty chat.
  const isHidden =
    conversationId !== null &&
    !thread.hasCachedConversation &&
    (!isViewportReady || (thread.isLoading && isEmpty));

  // While a history window is open, loading or failed, the rows may not reach the end, so the
  // history is told to go to the latest part before scrolling starts. Otherwise scrolling alone is
  // enough.
  const returnToLatest = () => {
    if (history.window || history.loading || history.error) history.latest();
    followLatest('smooth');
  };
  // Keeps the same function between renders until navigateToSection changes.
  const onNavigateSection = useCallback(
    (key: string) => navigateToSection(key, 'smooth'),
    [navigateToSection],
  );
  // While hidden, the section leaves the tab order and is marked hidden and busy for assistive
  // technology. The minimap reads the store when it calls newest, so it gets answer text that has
  // grown since the rows were last rendered.
  return (
    <>
      {isHidden && <ViewportLoader isLoading={thread.isLoading} />}
      <section
        ref={messagesContainerRef}
        className="chat-thread-scroll"
        data-conversation-id={conversationId ?? undefined}
        data-viewport-ready={isViewportReady}
        aria-label="Conversation"
        aria-busy={isHidden || undefined}
        aria-hidden={isHidden || undefined}
        tabIndex={isHidden || isEmpty ? -1 : 0}
      >
        <div ref={viewport.chatThreadRef} className="chat-thread">
          {landing}
          {thread.isLoadingOlder && (
            <p role="status" aria-label="Loading earlier messages" className="chat-thread__older">
              <Icon icon={LoaderCircle} className="is-spinning" />
            </p>
          )}
          <ChatMessageList
            messages={rows}
            viewport={viewport.viewport}
            renderRow={props.renderRow}
            targetKey={history.targetKey}
          />
          {props.footer}
          {props.isLoadingTurnMessages && <ChatFetchStatus />}
          {props.isConnectionInterrupted && <ConnectionInterruptedNotice />}
        </div>
      </section>
      {!landing && isViewportReady && (
        <ConversationMinimap
          messages={rows}
          scrollState={scrollState}
          scrollContainerRef={messagesContainerRef}
          onNavigateSection={onNavigateSection}
          newest={(row) => withLatestAnswerText(row, thread.threadStore.readState())}
        />
      )}
      <ChatViewportLatestButton
        scrollState={scrollState}
        enabled={isViewportReady}
        aria-label="Scroll to bottom"
        title={isWorking ? 'Working — scroll to latest output' : 'Scroll to bottom'}
        onClick={returnToLatest}
      >
        <Icon
          icon={isWorking ? LoaderCircle : ArrowDown}
          className={isWorking ? 'is-spinning' : undefined}
        />
      </ChatViewportLatestButton>
    </>
  );
}
