import { useMemo } from 'react';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { useChatViewport } from '../transcript/scrolling/use-chat-viewport';
import { useTranscriptFinder } from '../transcript/scrolling/use-find-viewport';
import { useFoundPassage } from '../transcript/scrolling/use-found-passage';
import { useSearchHistoryWindow } from '../transcript/scrolling/use-search-history-window';
import { useTranscriptNotices } from './use-transcript-notices';
import { getVisibleRows } from './visible-rows';

interface TranscriptViewInputs {
  conversationId: string | null;
  viewerId: string;
  thread: ChatThread;
  /** The temporary rows of prompts that aren't part of the conversation yet. */
  preparingMessages: TranscriptRow[];
  /** Whether older messages have just been summarized. */
  isCompacted: boolean;
}

/**
 * Returns the rows that the transcript shows, and the latest rows. They differ while the user views older messages
 * around a search result.
 */
function useRows(thread: ChatThread, preparingMessages: TranscriptRow[]) {
  const { messages, liveMessages, answerPreview, previewConversationId } = thread;
  return useMemo(() => {
    const present = { preparingMessages, answerPreview, previewConversationId };
    const rows = getVisibleRows({ messages, ...present });
    const isLive = messages === liveMessages;
    return {
      rows,
      liveRows: isLive ? rows : getVisibleRows({ messages: liveMessages, ...present }),
    };
  }, [messages, liveMessages, preparingMessages, answerPreview, previewConversationId]);
}

/** Provides the rows of the transcript, its scroll position, and the search in all messages. */
export function useTranscriptRowsAndSearch(inputs: TranscriptViewInputs) {
  const { conversationId, viewerId, thread, preparingMessages, isCompacted } = inputs;
  const rows = useRows(thread, preparingMessages);
  const notices = useTranscriptNotices(conversationId, rows, thread.queuedMessages, isCompacted);
  const viewport = useChatViewport({
    conversationId,
    viewportScopeId: viewerId,
    messages: notices.shownRows,
    isLoadingConversation: thread.isLoading,
    hasCachedConversation: thread.hasCachedConversation,
    isLoadingOlder: thread.isLoadingOlder,
    hasMoreOlder: thread.hasMoreOlder,
    loadOlder: () => void thread.loadOlder(),
  });
  const history = useSearchHistoryWindow({
    conversationId,
    thread: thread.threadStore,
    isEnabled: !thread.isLoading,
    viewport: viewport.viewport,
  });
  const findViewport = useTranscriptFinder(viewport.viewport, viewport.messagesContainerRef, {
    ...rows,
    history,
    loadWhole: thread.loadWhole,
    thread: thread.threadStore,
  });
  useFoundPassage(history.passage, findViewport, viewport);
  return { liveRows: rows.liveRows, ...notices, viewport, history, findViewport };
}
