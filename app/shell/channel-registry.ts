import type {
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../shared/channels/channel';
import type { GuestContents, PageContents } from './contents';
import type { Unsubscribe } from './events';

/** The page that sent a call. It is of the kind that may use the channel. */
export interface Sender {
  contents: PageContents | GuestContents;
  /** The URL of the document that sent the call. */
  url: string;
}

/**
 * Registers the main process's handlers for channels. Calls from a page of the wrong kind are rejected, as
 * are calls without a handler. If a handler throws, the page's call is rejected with its error message. A new
 * handler replaces the previous one, whose remove function then has no effect.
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
