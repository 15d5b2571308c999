/*
 * Holds the subscription to one user's channel and emits its valid publications as typed events;
 * other messages are dropped. `connect` reuses, replaces or newly creates the subscription,
 * depending on the user and on whether the old one has ended. After a possible gap in the events,
 * listeners are told to load their data again.
 */
import { conversationTransportPool } from './conversation-transport-pool';
import { type ChannelSubscription, getRealtimeConnection } from './realtime-connection';
import { SimpleEventEmitter } from './simple-event-emitter';
import { parseUserChannelEvent, type UserChannelEvents } from './user-channel-events';

const RECONCILE_DELAY_MS = 250;

/**
 * The realtime channel on which the cloud service sends events to the signed-in user. As long as this channel is open,
 * the page's realtime connection also stays open.
 */
export class UserRealtimeChannel extends SimpleEventEmitter<UserChannelEvents> {
  private subscription: ChannelSubscription | null = null;
  private hasEnded = false;
  private userId: string | null = null;
  private reconcileTimer: ReturnType<typeof setTimeout> | undefined;

  async connect(userId: string): Promise<void> {
    const isBound = this.subscription !== null && this.userId === userId;
    if (isBound && !this.hasEnded) {
      getRealtimeConnection().ensureConnected();
      return;
    }
    // For the same user, only the ended subscription is replaced. A change of user needs the full
    // `disconnect`, which also resets the chats' transports and unbinds the identity.
    if (isBound) this.dropSubscription();
    else this.disconnect();
    this.userId = userId;
    getRealtimeConnection().bindIdentity();
    this.subscribe(userId, isBound);
  }

  disconnect(): void {
    clearTimeout(this.reconcileTimer);
    this.reconcileTimer = undefined;
    this.dropSubscription();
    const wasBound = this.userId !== null;
    this.userId = null;
    if (!wasBound) return;
    conversationTransportPool.reset();
    getRealtimeConnection().unbindIdentity();
  }

  private subscribe(userId: string, isReplacement: boolean): void {
    const subscription = getRealtimeConnection().newSubscription(`chat:user:${userId}`);
    this.subscription = subscription;
    this.hasEnded = false;
    subscription.on('publication', ({ data }) => {
      const event = parseUserChannelEvent(data);
      if (event) this.emit(...event);
    });
    // A replaced subscription or a failed recovery may have missed events. A user's first
    // subscription has no earlier events to make up for.
    subscription.on('subscribed', ({ wasRecovering, recovered }) => {
      if (isReplacement || (wasRecovering && !recovered)) this.scheduleReconciliation();
    });
    subscription.on('unsubscribed', () => {
      this.hasEnded = true;
    });
    subscription.subscribe();
  }

  private dropSubscription(): void {
    const { subscription } = this;
    this.subscription = null;
    if (!subscription) return;
    // The listeners go first: a late `unsubscribed` from the old subscription would otherwise set
    // `hasEnded` for its successor.
    for (const event of ['publication', 'subscribed', 'unsubscribed'] as const) {
      subscription.removeAllListeners(event);
    }
    getRealtimeConnection().removeSubscription(subscription);
  }

  private scheduleReconciliation(): void {
    // `??=` keeps a timer that is already pending, so several requests within 250 ms cause one
    // event. The callback clears the field, or no later reconciliation could be scheduled.
    this.reconcileTimer ??= setTimeout(() => {
      this.reconcileTimer = undefined;
      this.emit('reconcileRequired');
    }, RECONCILE_DELAY_MS);
  }
}

export const userRealtimeChannel = new UserRealtimeChannel();
