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

const callerOf = ({ contents }: Sender): ChannelCaller =>
  contents.kind === 'guest' ? 'guest' : 'window';

/** A page can make up names for ever; the log must not follow it. */
const MOST_COMPLAINTS = 200;
const LONGEST_COMPLAINT = 200;

/** Holds the handlers of all channels, whatever brings the calls. */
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

  /** What the page's call settles with. */
  async request(sender: Sender, name: string, args: readonly unknown[]): Promise<unknown> {
    return this.find('request', sender, name).handler(sender, ...args);
  }

  synchronous(sender: Sender, name: string, args: readonly unknown[]): unknown {
    return this.find('synchronous', sender, name).handler(sender, ...args);
  }

  message(sender: Sender, name: string, args: readonly unknown[]): void {
    const admitted = [...(this.listening.get(name) ?? [])].filter(
      ({ caller }) => caller === callerOf(sender),
    );
    if (admitted.length === 0) this.complain(`Refused a message on the unknown channel "${name}".`);
    for (const { handler } of admitted) {
      try {
        handler(sender, ...args);
      } catch (error) {
        console.error(`[shell] A listener of "${name}" failed:`, error);
      }
    }
  }

  /** Says the same thing only once, and briefly: pages have a hand in it. */
  complain(whole: string): void {
    const text = whole.slice(0, LONGEST_COMPLAINT);
    if (this.complaints.has(text) || this.complaints.size >= MOST_COMPLAINTS) return;
    this.complaints.add(text);
    console.warn(`[shell] ${text}`);
  }

  /** The last handler holds: a service that is set up again replaces its own. */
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
    if (registration?.caller === callerOf(sender)) return registration;
    this.complain(`Refused a ${kind} on the unknown channel "${name}".`);
    throw new Error(`No handler registered for '${name}'`);
  }
}
