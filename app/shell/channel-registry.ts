import type {
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../shared/channels/channel';
import type { GuestContents, PageContents } from './contents';
import type { Unsubscribe } from './events';

/**
 * The page that sent a request or message. Handlers are called only for the types of pages that their channel accepts.
 */
export interface Sender {
  contents: PageContents | GuestContents;
  /** The URL of the document that sent the request or message. */
  url: string;
}

/**
 * Registers the main process's handlers for channels. A page's request is rejected if the channel isn't meant for this
 * type of page, if it has no handler, or if the handler throws an error. Each channel has one request handler:
 * registering another one replaces it.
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
