/*
 * Follows one chat at a time and turns the records that arrive for it into typed events.
 * Publications of the chat's channel and events of the agent runtime, which the shared connection
 * passes on, both go through `handleRoutedEvent`. `connect` replaces the followed channel; after
 * that, callbacks of the subscription and calls from the shared connection update `connected` and
 * `reconnecting`. These two flags decide which connection event is emitted, so that one loss isn't
 * reported twice.
 */
import { isActorProjectionFrame } from './actor-projection-frame';
import {
  type ConversationEvents,
  parseCommandChangeEvent,
  parseMessageEvent,
  reportsCommandChange,
} from './conversation-events';
import {
  type ChannelSubscription,
  type ConnectedConversation,
  getRealtimeConnection,
} from './realtime-connection';
import { isWireRecord, RealtimeEventType, type WireRecord } from './realtime-event-type';
import { requireRuntimeAdmission } from './runtime-admission';
import { SimpleEventEmitter } from './simple-event-emitter';
import { logProjectionApplication } from './steering-log';

const CONFIRMATION_TIMEOUT_MS = 5000;

/** A subscription to the realtime channel of a chat. */
interface FollowedChannel {
  readonly conversationId: string;
  readonly subscription: ChannelSubscription;
  /** Resolves when the service has confirmed the subscription, or after a timeout. */
  readonly settled: Promise<void>;
  /**
   * Can be called repeatedly: confirmation, a change of chat and a reset all call it, and only the
   * first call has an effect.
   */
  settle(): void;
  /** Whether this subscription replaces an earlier one to the same chat. Events may have been missed in between. */
  isReplacement: boolean;
  wasConfirmed: boolean;
  /** Whether the service has ended the subscription. If so, the next call of `connect` subscribes again. */
  hasEnded: boolean;
}

const toError = (value: unknown, fallback = String(value)) =>
  value instanceof Error ? value : new Error(fallback);

/** Receives the events of a chat from the cloud service and from this computer's agent runtime. */
export class ConversationRealtimeTransport
  extends SimpleEventEmitter<ConversationEvents>
  implements ConnectedConversation
{
  private readonly owner = getRealtimeConnection();
  private following: FollowedChannel | null = null;
  private connected = false;
  /**
   * Becomes true only when a confirmed channel is lost and retried, and `connected` becomes false
   * at that moment. The two are never true together.
   */
  private reconnecting = false;
  /**
   * Survives `disconnect`, so that connecting to the same chat again counts as a replacement and
   * listeners are told to reload its commands.
   */
  private lastSubscribedConversationId: string | null = null;

  isConnected(): boolean {
    return this.connected;
  }

  /** Connects to a chat's channel. Never rejects, because a chat can be read and prompted without its channel. */
  connect(conversationId: string): Promise<void> {
    this.owner.ensureConnected();
    const current = this.following;
    if (current?.conversationId === conversationId && !current.hasEnded) {
      // Callers that wait for the same confirmation share one promise. Once settled it stays
      // resolved, so a call made during a reconnection returns without waiting.
      return this.connected ? Promise.resolve() : current.settled;
    }
    // Has to be compared before the field is overwritten below, or every connection would look
    // like a replacement.
    const isReplacement = this.lastSubscribedConversationId === conversationId;
    this.stopFollowing();
    this.lastSubscribedConversationId = conversationId;
    this.owner.registerConversation(conversationId, this);
    const following = this.follow(conversationId, isReplacement);
    this.following = following;
    following.subscription.subscribe();
    return following.settled;
  }

  disconnect(): void {
    this.stopFollowing();
  }

  destroy(): void {
    this.disconnect();
    this.removeAllListeners();
  }

  async cancelGeneration(targetCommandId: string): Promise<void> {
    // Read before the first `await`, so that switching chats in the meantime doesn't direct the
    // cancellation at another chat.
    const conversationId = this.following?.conversationId;
    if (!conversationId) return;
    try {
      const sidecar = await requireRuntimeAdmission({ allowLocalCancellation: true });
      const result = await sidecar.cancelConversation(conversationId, targetCommandId);
      // Thrown inside the `try`, so that a refusal is handled like a failed call: listeners get an
      // `error` event, and the caller gets a rejection.
      if (!result.success) throw new Error(result.error || 'Failed to cancel conversation');
    } catch (error) {
      console.error('[Centrifugo] Failed to cancel:', error);
      this.emit('error', toError(error));
      throw error;
    }
  }

  handleRoutedEvent(event: unknown): void {
    // Taken before the checks, so that it marks the arrival of the event and not the end of its
    // validation.
    const receivedAt = performance.now();
    const conversationId = this.following?.conversationId;
    if (!conversationId || !isWireRecord(event) || event.conversation_id !== conversationId) return;
    if (!event.type || event.type === 'sidecar.permission_request') return;
    if (reportsCommandChange(event)) {
      const signal = parseCommandChangeEvent(conversationId, event);
      if (signal) this.emit('actorProjectionSignal', signal);
    } else if (event.type === RealtimeEventType.ACTOR_PROJECTION) {
      this.receiveProjection(conversationId, event, receivedAt);
    } else {
      const message = parseMessageEvent(conversationId, event);
      if (message) this.emit(...message);
    }
  }

  handleOwnerReconnecting(attempt: number): void {
    // The first attempt clears `connected`, so later attempts of the same outage emit nothing. A
    // chat that was never confirmed doesn't announce a reconnection either.
    if (!this.connected) return;
    this.connected = false;
    this.reconnecting = true;
    this.emit('reconnecting', { attempt });
  }

  handleOwnerDisconnected(): void {
    this.handleConnectionLoss();
  }

  handleOwnerReset(): void {
    // Lets callers that still wait in `connect` continue. The subscription isn't removed here,
    // because the shared connection discards its whole client after this call.
    this.following?.settle();
    this.following = null;
    // Cleared first, so that a reset is reported as `disconnect` if the chat was connected, and
    // never as `reconnectFailed`.
    this.reconnecting = false;
    this.handleConnectionLoss();
  }

  private follow(conversationId: string, isReplacement: boolean): FollowedChannel {
    const channel = `chat:conversation:${conversationId}`;
    const subscription = this.owner.newSubscription(channel);
    // The promise's callback runs synchronously and replaces this function, so the record built
    // below gets the real one.
    let settle = () => {};
    const settled = new Promise<void>((resolve) => {
      const timer = setTimeout(() => {
        console.warn(`[Centrifugo] Subscribe confirmation timeout for ${conversationId}`);
        // Only ends the wait. The subscription stays, and a later confirmation still emits
        // `connect`.
        resolve();
      }, CONFIRMATION_TIMEOUT_MS);
      settle = () => {
        clearTimeout(timer);
        resolve();
      };
    });
    const following: FollowedChannel = {
      conversationId,
      subscription,
      settled,
      settle,
      isReplacement,
      wasConfirmed: false,
      hasEnded: false,
    };
    subscription.on('publication', ({ data }) => this.handleRoutedEvent(data));
    subscription.on('subscribed', (state) => this.handleSubscribed(following, state));
    subscription.on('unsubscribed', ({ code, reason }) => {
      following.hasEnded = true;
      if (this.connected) {
        console.warn(`[Centrifugo] Unsubscribed from ${channel} code=${code} reason=${reason}`);
      }
      this.handleConnectionLoss();
    });
    return following;
  }

  private handleSubscribed(
    following: FollowedChannel,
    { wasRecovering, recovered }: { wasRecovering: boolean; recovered: boolean },
  ): void {
    const { conversationId, subscription } = following;
    // Computed before the flags change below. For a new chat's first confirmation all three are
    // normally false, so no signal follows; a second confirmation finds `wasConfirmed` set and
    // reports 'stream_recovered'.
    const isResubscribed = following.wasConfirmed || following.isReplacement || wasRecovering;
    const reason = following.isReplacement ? 'subscription_replaced' : 'stream_recovered';
    following.wasConfirmed = true;
    // The replacement is reported once. Later confirmations of this subscription count as
    // recoveries.
    following.isReplacement = false;
    const wasConnected = this.connected;
    this.connected = true;
    this.reconnecting = false;
    following.settle();
    if (wasConnected) {
      const flags = `wasRecovering=${wasRecovering} recovered=${recovered}`;
      console.info(`[Centrifugo] Resubscribed to ${subscription.channel} ${flags}`);
    } else {
      console.info(`[Centrifugo] Subscribed to ${subscription.channel}`);
      this.emit('connect');
    }
    // A `connect` listener may have switched to another chat or disconnected. The signal would
    // then name a chat that is no longer followed.
    if (isResubscribed && this.following === following) {
      this.emit('actorProjectionSignal', { conversationId, reason });
    }
  }

  private handleConnectionLoss(): void {
    // The flags are copied, then cleared before anything is emitted. Listeners therefore see
    // `isConnected()` as false, and a second report of the same loss, for example from the
    // subscription and then the connection, emits nothing.
    const wasReconnecting = this.reconnecting;
    const wasConnected = this.connected;
    this.connected = false;
    this.reconnecting = false;
    if (wasReconnecting) this.emit('reconnectFailed');
    else if (wasConnected) this.emit('disconnect');
  }

  /**
   * Ends the subscription without emitting `disconnect`, which is kept for losses that the caller
   * didn't ask for.
   */
  private stopFollowing(): void {
    const { following } = this;
    this.following = null;
    this.connected = false;
    this.reconnecting = false;
    if (!following) return;
    following.settle();
    // Removes the listeners before ending the subscription. Otherwise, they would mistake its end for a lost
    // connection.
    for (const event of ['publication', 'subscribed', 'unsubscribed'] as const) {
      following.subscription.removeAllListeners(event);
    }
    this.owner.removeSubscription(following.subscription);
    // Passes `this` so that the entry is kept if another transport has registered for the same
    // chat since.
    this.owner.unregisterConversation(following.conversationId, this);
  }

  private receiveProjection(conversationId: string, event: WireRecord, receivedAt: number): void {
    const { projection } = event;
    if (!isActorProjectionFrame(projection)) return;
    logProjectionApplication('realtime_receipt', projection, receivedAt);
    this.emit('actorProjection', { conversationId, projection });
  }
}
