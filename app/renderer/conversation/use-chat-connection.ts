import type { ChatThread } from './thread/chat-thread';
import type { ConversationHandlers } from './thread/conversation-events-binding';
import { type ChatConnection, useChatWebSocket } from './thread/use-chat-web-socket';

interface ChatConnectionInputs
  extends Pick<ConversationHandlers, 'onContextUsage' | 'onDocumentEvent'> {
  conversationId: string | null;
  /** Identifies the page. */
  chatSessionKey: string;
  /** The session ID of the agent runtime. */
  sessionId: string | null;
  thread: ChatThread;
}

/**
 * Connects a chat page to its conversation. When the conversation changes, for example because new answer text arrives,
 * updates the state that the page shows (`thread`).
 */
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
          thread.setConversation((current) => current && { ...current, title });
        }
      },
      onDocumentEvent,
      onContextUsage,
      onError: (error) => console.error('[Chat] Realtime transport error:', error),
    },
  });
