import { CleanUps } from '../../../../../base/common/clean-ups';
import type { EventChannel } from '../../../../shared/channels/channel';
import type { PageContents, Sender, Unsubscribe } from '../../../../shell';

/**
 * An event without the subscription's ID, which `send` adds. The conditional type makes `Omit` distribute over unions.
 */
type Payload<Event> = Event extends unknown ? Omit<Event, 'subscriptionId'> : never;

export interface Subscription<Event> {
  send(payload: Payload<Event>): void;
  close(): void;
}

/**
 * Subscriptions of pages to events of one channel. A subscription ends when it is closed by its ID, when its page is
 * closed, or when all subscriptions are closed together.
 */
export class Subscriptions<Event extends { subscriptionId: string }> {
  private count = 0;
  private readonly ends = new Map<string, CleanUps>();

  constructor(
    private readonly prefix: string,
    private readonly channel: EventChannel<[event: Event]>,
  ) {}

  /** Opens a subscription and returns its ID. `start` has to return a function that ends the subscription. */
  async open(
    contents: Sender['contents'],
    start: (subscription: Subscription<Event>) => Unsubscribe | Promise<Unsubscribe>,
  ): Promise<string> {
    this.count += 1;
    const subscriptionId = this.prefix + this.count;
    const close = () => this.close(subscriptionId);
    const ends = new CleanUps();
    this.ends.set(subscriptionId, ends);
    // `contents` may also be a guest page, which has a different type. It emits `destroyed` too, so the cast is safe.
    ends.add((contents as PageContents).on('destroyed', close));
    try {
      const stop = await start({
        close,
        send: (payload) => {
          if (!this.ends.has(subscriptionId)) return;
          contents.send(this.channel, { subscriptionId, ...payload } as unknown as Event);
        },
      });
      if (this.ends.has(subscriptionId)) ends.add(stop);
      else stop();
    } catch (error) {
      close();
      throw error;
    }
    return subscriptionId;
  }

  close(subscriptionId: string): void {
    const ends = this.ends.get(subscriptionId);
    this.ends.delete(subscriptionId);
    ends?.run();
  }

  closeAll = (): void => {
    for (const subscriptionId of Array.from(this.ends.keys())) this.close(subscriptionId);
  };
}
