/*
 * Connects a script in a guest page with the main process by JSON texts. Everything outgoing
 * except synchronous requests passes through `notify`, and everything incoming through one global
 * function that hands it to `receive`. From there, events go to the subscribed listeners, answers
 * and failures settle the promise with the same ID, and all other orders go to the `onOrder`
 * callback.
 */
import type { SynchronousAnswer } from '../guest-messages';
import {
  GUEST_RECEIVER,
  type GuestLink,
  type MessageFromGuestScript,
  type MessageToGuestScript,
} from '../guest-messages';
import type { GuestEndpoint } from './guest-transport';

type Listener = (...args: unknown[]) => void;

/**
 * Exchanges messages between the main process and the application's own script in a guest page. A guest page is a web
 * page that is embedded in the application's window.
 */
export class GuestConnection implements GuestEndpoint {
  private nextId = 1;
  private readonly pending = new Map<
    number,
    { resolve(value: unknown): void; reject(error: Error): void }
  >();
  private readonly listeners = new Map<string, Set<Listener>>();

  constructor(
    private readonly link: GuestLink<GuestEndpoint>,
    private readonly onOrder: (order: MessageToGuestScript) => void,
  ) {
    // A property defined this way is read-only and can't be redefined, so a second connection in
    // the same page would throw here.
    Object.defineProperty(globalThis, GUEST_RECEIVER, {
      value: (text: string) => this.receive(JSON.parse(text) as MessageToGuestScript),
    });
  }

  notify(notice: MessageFromGuestScript): void {
    // Arguments must survive JSON: `undefined` in a list arrives as `null`, for example.
    this.link.send(JSON.stringify(notice));
  }

  request(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = this.nextId++;
    return new Promise((resolve, reject) => {
      // Stored before sending, so that the answer finds its entry however soon it comes.
      this.pending.set(id, { resolve, reject });
      this.notify({ kind: 'request', id, channel, args });
    });
  }

  requestSynchronously(channel: string, ...args: unknown[]): unknown {
    // The answer is the return value of `ask`, so this needs neither an ID nor an entry in
    // `pending`.
    const response = JSON.parse(this.link.ask(JSON.stringify({ channel, args }))) as
      | SynchronousAnswer
      | undefined;
    if (!response) return undefined;
    if ('error' in response) throw new Error(response.error);
    return response.value;
  }

  message(channel: string, ...args: unknown[]): void {
    this.notify({ kind: 'message', channel, args });
  }

  messageToHost(channel: string, ...args: unknown[]): void {
    this.notify({ kind: 'host-message', channel, args });
  }

  subscribe(channel: string, listener: Listener): () => void {
    // The wrapper makes each subscription distinct. A listener subscribed twice is called twice,
    // and each returned function removes only its own entry.
    const entry: Listener = (...args) => listener(...args);
    const group = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, group.add(entry));
    return () => group.delete(entry);
  }

  private receive(order: MessageToGuestScript): void {
    if (order.kind === 'event') {
      // Iterates over a copy, so a listener added during an event is first called for the next
      // one.
      for (const listener of Array.from(this.listeners.get(order.channel) ?? [])) {
        try {
          listener(...order.args);
        } catch (error) {
          reportError(error);
        }
      }
    } else if (order.kind === 'answer' || order.kind === 'failure') {
      const pending = this.pending.get(order.id);
      // Each request is settled once. A second answer with the same ID finds no entry and is
      // ignored.
      this.pending.delete(order.id);
      if (order.kind === 'answer') pending?.resolve(order.value);
      else pending?.reject(new Error(order.message));
    } else {
      this.onOrder(order);
    }
  }
}
