import type {
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../shared/channels/channel';
import type { GuestContents, PageContents } from './contents';
import type { Unsubscribe } from './events';

/** The page that called, already checked against the channel's declared caller. */
export interface Sender {
  contents: PageContents | GuestContents;
  /** The address of the document that called. */
  url: string;
}

/**
 * The one place where channels meet their handlers. It checks who calls; a handler that throws
 * rejects the page's call with its message, and a channel without a handler does the same. A later
 * handler takes its channel over; the remover of one that was replaced does nothing.
 */
export interface ChannelRegistry {
  handle<Args extends readonly unknown[], Answer>(
    channel: RequestChannel<Args, Answer>,
    handler: (sender: Sender, ...args: Args) => Answer | Promise<Answer>,
  ): Unsubscribe;
  handleSynchronous<Args extends readonly unknown[], Answer>(
    channel: SynchronousChannel<Args, Answer>,
    handler: (sender: Sender, ...args: Args) => Answer,
  ): Unsubscribe;
  listen<Args extends readonly unknown[]>(
    channel: MessageChannel<Args>,
    listener: (sender: Sender, ...args: Args) => void,
  ): Unsubscribe;
}
