import type { ChatThread } from './thread/chat-thread';
import type { ConversationHandlers } from './thread/conversation-events-binding';
import { type ChatConnection, useChatWebSocket } from './thread/use-chat-web-socket';

interface ChatConnectionInputs
  extends Pick<ConversationHandlers, 'onContextUsage' | 'onDocumentEvent'> {
  conversationId: string | null;
  /** Names the page. */
  chatSessionKey: string;
  /** Of the agent runtime. */
  sessionId: string | null;
  thread: ChatThread;
}

/** Lets the thread of a page hear the news of its conversation. */
export const useChatConnection = ({
  conversationId,
  chatSessionKey,
  sessionId,
  thread,
  onContextUsage,
  onDocumentEvent,
}: ChatConnectionInputs): ChatConnection =>
  useChatWebSocket({
    conversationId,
    sessionId,
    sessionKey: chatSessionKey,
    handlers: {
      onAnswerDelta: thread.onAnswerDelta,
      onAnswerReplace: thread.onAnswerReplace,
      onAnswerReset: thread.onAnswerReset,
      onActorProjection: thread.receiveLiveProjection,
      onActorProjectionSignal: thread.requestProjectionSync,
      onConversationUpdated({ title }) {
        if (typeof title === 'string') {
          thread.setConversation((held) => held && { ...held, title });
        }
      },
      onDocumentEvent,
      onContextUsage,
      onError: (error) => console.error('[Chat] Realtime transport error:', error),
    },
  });
