/*
 * Connects a chat page to pooled realtime transports and offers functions to send, stop and
 * activate. One attachment, keyed by the conversation or the new chat's session, passes events to
 * the page's handlers. A second one exists only for a real conversation, where it opens the
 * connection, tracks its status and registers the owners of tool calls. A conversation that was
 * just created can be subscribed to early, and this subscription ends when the page attaches to
 * the same transport. Handlers and refs are read at the time of each call, so effects and
 * functions needn't be recreated when the inputs change.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { getAgentRuntimeApi } from '../../services/platform/main-process';
import type { ConversationRealtimeTransport } from '../../services/realtime/conversation-transport';
import { conversationTransportPool as pool } from '../../services/realtime/conversation-transport-pool';
import { submitCommandToAgentRuntime } from '../../services/realtime/prompt-submission';
import { isWireRecord } from '../../services/realtime/realtime-event-type';
import type { ChatController } from '../chat-controller';
import { ConversationConnection } from './conversation-connection';
import {
  type ConversationHandlers,
  subscribeToConversationEvents,
} from './conversation-events-binding';

export interface ChatConnection
  extends Pick<ChatController, 'connectionStatus' | 'hasConnectedOnce'> {
  /** Submits a prompt through the agent runtime on this computer. */
  sendMessage(command: ActorCommand): Promise<AcceptedCommand>;
  cancelGeneration(targetCommandId: string): Promise<void>;
  /** Subscribes to a conversation that was just created, before the page shows it. */
  activateConversation(conversationId: string): void;
}

/**
 * Returns the function that removes the listener, or undefined if the runtime offers no
 * registration. The caller must therefore call the result conditionally.
 */
function registerToolCallOwners(transport: ConversationRealtimeTransport, conversationId: string) {
  const register = getAgentRuntimeApi()?.registerToolCallOwner;
  if (!register) return;
  const listener = ({ toolCall }: { toolCall: unknown }) => {
    // This is `false` if the value isn't a record, and otherwise whatever the field holds. The
    // check for a string below rejects both `false` and malformed IDs.
    const id = isWireRecord(toolCall) && toolCall.tool_call_id;
    if (typeof id === 'string') void register(id, conversationId);
  };
  transport.on('timelineBlock', listener);
  return () => {
    transport.off('timelineBlock', listener);
  };
}

interface ChatConnectionInputs {
  conversationId: string | null;
  /** The session ID of the agent runtime on this computer. */
  sessionId: string | null;
  /** Identifies the chat while it has no conversation yet. */
  sessionKey: string;
  handlers: ConversationHandlers;
}

/** Connects a chat page to the realtime channel of its conversation. */
export function useChatWebSocket({
  conversationId,
  sessionId,
  sessionKey,
  handlers,
}: ChatConnectionInputs): ChatConnection {
  const key = conversationId ?? sessionKey;
  const transport = useRef<ConversationRealtimeTransport | null>(null);
  const latest = useLatest({ handlers, sessionId });
  // Keeps one function for the life of the page. If the effects depended on the handlers
  // themselves, every render with new handler objects would detach and attach the transport again.
  const [readHandlers] = useState(() => () => latest().handlers);
  // Holds the subscription made by `activateConversation` until the page attaches to that
  // transport or is removed.
  const activated = useRef<{ transport: ConversationRealtimeTransport; end(): void } | null>(null);
  const [connection, setConnection] = useState({
    connectionStatus: 'disconnected' as ChatController['connectionStatus'],
    hasConnectedOnce: false,
  });

  useLayoutEffect(
    () =>
      pool.attach(key, (next) => {
        // Ends the early subscription before adding the page's own, because with both in place
        // each event would be handled twice.
        if (activated.current?.transport === next) {
          activated.current.end();
          activated.current = null;
        }
        transport.current = next;
        return subscribeToConversationEvents(next, readHandlers);
      }),
    [key, readHandlers],
  );
  useEffect(() => () => activated.current?.end(), []);

  useEffect(() => {
    if (!conversationId) return;
    // The pool calls this function again with a new transport after a reset, so everything bound
    // to the old one must be undone in the returned cleanup.
    return pool.attach(conversationId, (next) => {
      const followed = new ConversationConnection(next, conversationId, readHandlers, (status) =>
        setConnection((shown) => {
          // Once true, this stays true: 'connected' followed by 'disconnected' gives a
          // disconnected page with `hasConnectedOnce` still set. If nothing changes, the same
          // object is returned, and React has nothing to update.
          const hasConnectedOnce = shown.hasConnectedOnce || status === 'connected';
          const isSame =
            shown.connectionStatus === status && shown.hasConnectedOnce === hasConnectedOnce;
          return isSame ? shown : { connectionStatus: status, hasConnectedOnce };
        }),
      );
      void followed.connect();
      const stopRegistering = registerToolCallOwners(next, conversationId);
      return () => {
        stopRegistering?.();
        followed.close();
      };
    });
  }, [conversationId, readHandlers]);

  const [operations] = useState(() => ({
    async sendMessage(command: ActorCommand) {
      const id = command.conversation_id;
      const target = pool.get(id);
      // Keeps the transport in the pool while the prompt is being sent, even if the page moves to
      // another conversation. The release uses the same `target`, since the pool may hold a
      // different transport for this ID by then.
      pool.retain(id, target);
      try {
        // Doesn't wait for the realtime connection, which is needed to receive the answer, but not to send the prompt.
        void target.connect(id);
        return await submitCommandToAgentRuntime(command, latest().sessionId);
      } finally {
        pool.release(id, target);
      }
    },
    async cancelGeneration(targetCommandId: string) {
      // Prefers the activated transport, because until the page shows the new conversation,
      // `transport.current` is still the one of the session key.
      const target = activated.current?.transport ?? transport.current;
      await target?.cancelGeneration(targetCommandId);
    },
    activateConversation(id: string) {
      const target = pool.get(id);
      // If the page is already attached to this transport, a second subscription would report its
      // events twice, so only the connection is requested.
      if (target !== transport.current) {
        activated.current?.end();
        pool.retain(id, target);
        const unbind = subscribeToConversationEvents(target, readHandlers);
        // Undoes both steps above together. Each `retain` needs its `release`, or the pool would
        // keep the transport after the page has gone.
        const end = () => {
          unbind();
          pool.release(id, target);
        };
        activated.current = { transport: target, end };
      }
      void target.connect(id);
      console.info('[useChatWebSocket] Activated conversation', id);
    },
  }));
  return { ...connection, ...operations };
}
