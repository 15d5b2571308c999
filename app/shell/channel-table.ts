import type {
  ChannelCaller,
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../shared/channels/channel';
import type { ChannelRegistry, Sender } from './channel-registry';
import type { Unsubscribe } from './events';

type ChannelKind = 'request' | 'synchronous' | 'message';
type Handler = (sender: Sender, ...args: unknown[]) => unknown;

interface Registration {
  caller: ChannelCaller;
  handler: Handler;
}

const getCallerKind = ({ contents }: Sender): ChannelCaller =>
  contents.kind === 'guest' ? 'guest' : 'window';

/**
 * The maximum number of warnings. Without a limit, a page could cause any number of them by inventing channel names.
 */
const MAX_WARNINGS = 200;
const MAX_WARNING_LENGTH = 200;

/** Stores the handlers of all channels, and calls them with the requests and messages of pages. */
export class ChannelTable implements ChannelRegistry {
  private readonly answering = new Map<string, Registration>();
  private readonly listening = new Map<string, Set<Registration>>();
  private readonly complaints = new Set<string>();

  handle<Args extends readonly unknown[], Answer>(
    channel: RequestChannel<Args, Answer>,
    handler: (sender: Sender, ...args: Args) => Answer | Promise<Answer>,
  ): Unsubscribe {
    return this.answer(channel, handler as unknown as Handler);
  }

  handleSynchronous<Args extends readonly unknown[], Answer>(
    channel: SynchronousChannel<Args, Answer>,
    handler: (sender: Sender, ...args: Args) => Answer,
  ): Unsubscribe {
    return this.answer(channel, handler as unknown as Handler);
  }

  listen<Args extends readonly unknown[]>(
    channel: MessageChannel<Args>,
    listener: (sender: Sender, ...args: Args) => void,
  ): Unsubscribe {
    const registration = {
      caller: channel.caller,
      handler: listener as unknown as Handler,
    };
    const group = this.listening.get(channel.name) ?? new Set();
    this.listening.set(channel.name, group.add(registration));
    return () => group.delete(registration);
  }

  /** Runs the handler of a request channel, and returns its result for the page. */
  async request(sender: Sender, name: string, args: readonly unknown[]): Promise<unknown> {
    return this.find('request', sender, name).handler(sender, ...args);
  }

  synchronous(sender: Sender, name: string, args: readonly unknown[]): unknown {
    return this.find('synchronous', sender, name).handler(sender, ...args);
  }

  message(sender: Sender, name: string, args: readonly unknown[]): void {
    const admitted = [...(this.listening.get(name) ?? [])].filter(
      ({ caller }) => caller === getCallerKind(sender),
    );
    if (admitted.length === 0)
      this.warnOnce(
        `Refused a page’s message to the main process on the unknown channel "${name}".`,
      );
    for (const { handler } of admitted) {
      try {
        handler(sender, ...args);
      } catch (error) {
        console.error(`[shell] A listener of "${name}" failed:`, error);
      }
    }
  }

  /** Logs a warning, but only once and shortened, since pages can influence its text. */
  warnOnce(warning: string): void {
    const text = warning.slice(0, MAX_WARNING_LENGTH);
    if (this.complaints.has(text) || this.complaints.size >= MAX_WARNINGS) return;
    this.complaints.add(text);
    console.warn(`[shell] ${text}`);
  }

  /** Registers a handler. It replaces an earlier one for the same channel, so that a service can be set up again. */
  private answer(
    { kind, name, caller }: { kind: ChannelKind; name: string; caller: ChannelCaller },
    handler: Handler,
  ): Unsubscribe {
    const key = `${kind} ${name}`;
    const registration = { caller, handler };
    this.answering.set(key, registration);
    return () => {
      if (this.answering.get(key) === registration) this.answering.delete(key);
    };
  }

  private find(kind: ChannelKind, sender: Sender, name: string): Registration {
    const registration = this.answering.get(`${kind} ${name}`);
    if (registration?.caller === getCallerKind(sender)) return registration;
    this.warnOnce(`Refused a page’s request to the main process on the unknown channel "${name}".`);
    throw new Error(`No handler registered for '${name}'`);
  }
}
