import { CleanUps } from '../../../../base/common/clean-ups';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationEvents } from '../../services/realtime/conversation-events';
import type { ConversationRealtimeTransport } from '../../services/realtime/conversation-transport';
import type { AnswerText, ProjectionSignal } from './chat-thread';
import { createAnimationFrameQueue } from './frame-queue';

/** The functions with which a chat page handles the events of its conversation. */
export interface ConversationHandlers {
  onAnswerDelta?(delta: AnswerText): void;
  onAnswerReplace?(answer: AnswerText): void;
  /** Called when parts of a streamed answer may have been lost. */
  onAnswerReset?(conversationId: string): void;
  onActorProjection?(projection: ActorProjection): void;
  onActorProjectionSignal?(signal: ProjectionSignal): void;
  onConversationUpdated(change: ConversationEvents['conversationUpdated'][0]): void;
  onDocumentEvent(event: ConversationEvents['workflowEvent'][0]): void;
  onContextUsage(usage: ConversationEvents['contextUsage'][0]): void;
  onError(error: Error): void;
}

const isAnswerText = (event: ConversationEvents['answerDelta'][0]): event is AnswerText =>
  typeof event.messageId === 'string' && typeof event.content === 'string';

/**
 * Calls the page's handlers for the events of a conversation, until the returned function is called. Events that arrive
 * during the same animation frame are handled together. Calls `getHandlers` for each event, because the handlers change
 * with each rendering.
 */
export function subscribeToConversationEvents(
  transport: ConversationRealtimeTransport,
  getHandlers: () => ConversationHandlers,
): () => void {
  const bound = new CleanUps();
  const eventQueue = createAnimationFrameQueue();
  bound.add(eventQueue.flush);
  const listen = <Name extends keyof ConversationEvents>(
    name: Name,
    listener: (...args: ConversationEvents[Name]) => void,
  ) => {
    transport.on(name, listener);
    bound.add(() => transport.off(name, listener));
  };
  const bind = <Name extends keyof ConversationEvents>(
    name: Name,
    listener: (...args: ConversationEvents[Name]) => void,
  ) => listen(name, (...args) => eventQueue.add(() => listener(...args)));
  // When the connection status changes, first passes on all queued events, because they arrived before the change.
  for (const change of ['connect', 'disconnect', 'reconnecting', 'reconnectFailed'] as const) {
    listen(change, eventQueue.flush);
  }
  bind('answerDelta', (delta) => isAnswerText(delta) && getHandlers().onAnswerDelta?.(delta));
  bind(
    'answerReplace',
    (answer) => isAnswerText(answer) && getHandlers().onAnswerReplace?.(answer),
  );
  bind('actorProjection', ({ projection }) => getHandlers().onActorProjection?.(projection));
  bind('conversationUpdated', (change) => getHandlers().onConversationUpdated(change));
  bind('workflowEvent', (event) => getHandlers().onDocumentEvent(event));
  bind('contextUsage', (usage) => getHandlers().onContextUsage(usage));
  bind('error', (error) => getHandlers().onError(error));
  bind('actorProjectionSignal', (signal) => {
    const { conversationId, reason } = signal;
    if (reason === 'stream_recovered' || reason === 'subscription_replaced') {
      getHandlers().onAnswerReset?.(conversationId);
    }
    getHandlers().onActorProjectionSignal?.(signal);
  });
  return bound.run;
}
