import { CleanUps } from '../../../../base/common/clean-ups';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { ConversationEvents } from '../../services/realtime/conversation-events';
import type { ConversationRealtimeTransport } from '../../services/realtime/conversation-transport';
import type { AnswerText, ProjectionSignal } from './chat-thread';
import { createFrameQueue } from './frame-queue';

/** What the chat page does with the news of its conversation. */
export interface ConversationHandlers {
  onAnswerDelta?(delta: AnswerText): void;
  onAnswerReplace?(answer: AnswerText): void;
  /** What was streamed of an answer may have a gap now. */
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
 * The handlers are asked for at each event: the page has new ones whenever it is drawn. A growing answer
 * brings several events for each frame, which are told together.
 */
export function bindConversationEvents(
  transport: ConversationRealtimeTransport,
  handlers: () => ConversationHandlers,
): () => void {
  const bound = new CleanUps();
  const news = createFrameQueue();
  bound.add(news.flush);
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
  ) => listen(name, (...args) => news.add(() => listener(...args)));
  // What came before the connection changed is known before the change is.
  for (const change of ['connect', 'disconnect', 'reconnecting', 'reconnectFailed'] as const) {
    listen(change, news.flush);
  }
  bind('answerDelta', (delta) => isAnswerText(delta) && handlers().onAnswerDelta?.(delta));
  bind('answerReplace', (answer) => isAnswerText(answer) && handlers().onAnswerReplace?.(answer));
  bind('actorProjection', ({ projection }) => handlers().onActorProjection?.(projection));
  bind('conversationUpdated', (change) => handlers().onConversationUpdated(change));
  bind('workflowEvent', (event) => handlers().onDocumentEvent(event));
  bind('contextUsage', (usage) => handlers().onContextUsage(usage));
  bind('error', (error) => handlers().onError(error));
  bind('actorProjectionSignal', (signal) => {
    const { conversationId, reason } = signal;
    if (reason === 'stream_recovered' || reason === 'subscription_replaced') {
      handlers().onAnswerReset?.(conversationId);
    }
    handlers().onActorProjectionSignal?.(signal);
  });
  return bound.run;
}
