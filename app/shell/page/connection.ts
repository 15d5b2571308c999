import {
  CHANNEL_STREAM,
  LAST_MESSAGE_PREFIX,
  MAX_INLINE_BYTES,
  type MessageFromPage,
  type MessageToPage,
  type PageLink,
  type PageNotice,
  type TransferredValue,
} from '../page-messages';
import { MAX_MESSAGE_BYTES, packValueIntoJsonAndBytes, unpackValue } from '../value-serialization';
import type { MainProcessConnection } from './transport';

interface Pending {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

type Listener = (...args: unknown[]) => void;

const toBase64 = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes));
const fromBase64 = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));

/** Exchanges requests, messages and events with the main process, for the page of an application window. */
export class PageConnection implements MainProcessConnection {
  private nextId = 1;
  private readonly pending = new Map<number, Pending>();
  private readonly listeners = new Map<string, Set<Listener>>();
  /**
   * Set while an event is waiting for its byte arrays. Later events wait too, so that all events arrive in the order in
   * which they were sent.
   */
  private delivery: Promise<void> | null = null;
  // Stores these browser functions before the document's own scripts can replace them.
  private readonly fetch = window.fetch.bind(window);
  private readonly Socket = window.WebSocket;
  private readonly Bytes = window.Blob;

  /** The WebSocket that carries the messages once it is open. Until then, they are sent with `link.send`. */
  private stream: WebSocket | null = null;
  private early: string[] | null = [];

  constructor(private readonly link: PageLink) {
    // Skips pages with a `data:` URL, because they aren't allowed to open network connections.
    if (location.protocol !== 'data:') this.openChannels();
  }

  async request(channel: string, ...args: unknown[]): Promise<unknown> {
    const id = this.nextId++;
    const response = new Promise<unknown>((resolve, reject) => {
      this.pending.set(id, { resolve, reject });
    });
    try {
      this.post({ kind: 'request', id, channel, args: await this.pack(args) });
    } catch (error) {
      this.pending.delete(id);
      throw error;
    }
    return response;
  }

  message(channel: string, ...args: unknown[]): void {
    Promise.resolve(this.pack(args))
      .then((packed) => this.post({ kind: 'message', channel, args: packed }))
      .catch((error) => console.error(error));
  }

  notify(notice: PageNotice): void {
    this.post({ kind: 'notice', notice });
  }

  subscribe(channel: string, listener: Listener): () => void {
    const entry: Listener = (...args) => listener(...args);
    const group = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, group.add(entry));
    return () => group.delete(entry);
  }

  openStream(name: string): WebSocket {
    const address = `${this.link.road.replace('http', 'ws')}/stream/${encodeURIComponent(name)}`;
    const socket = new this.Socket(address);
    socket.binaryType = 'arraybuffer';
    return socket;
  }

  private openChannels(): void {
    const stream = this.openStream(CHANNEL_STREAM);
    const id = crypto.randomUUID();
    stream.onopen = () => {
      stream.send(id);
      this.link.send(LAST_MESSAGE_PREFIX + id);
      this.stream = stream;
    };
    stream.onmessage = ({ data }) => {
      if (this.early) this.early.push(data);
      else this.receive(data);
    };
    stream.onclose = () => {
      this.stream = null;
    };
  }

  /** Receives a message. The page's own scripts can't call this function, only the main process can. */
  readonly receive = (text: string): void => {
    if (text === LAST_MESSAGE_PREFIX) {
      const earlyMessages = this.early ?? [];
      this.early = null;
      earlyMessages.forEach(this.receive);
      return;
    }
    const frame = JSON.parse(text) as MessageToPage;
    if (frame.kind === 'event') {
      this.receiveEvent(frame.channel, frame.args);
      return;
    }
    const pending = this.pending.get(frame.id);
    this.pending.delete(frame.id);
    if (frame.kind === 'failure') pending?.reject(new Error(frame.message));
    else Promise.resolve(this.unpack(frame.value)).then(pending?.resolve, pending?.reject);
  };

  private receiveEvent(channel: string, args: TransferredValue): void {
    const deliver = (values: unknown) => {
      for (const listener of Array.from(this.listeners.get(channel) ?? [])) {
        try {
          listener(...(values as unknown[]));
        } catch (error) {
          reportError(error);
        }
      }
    };
    const values = this.unpack(args);
    if (!this.delivery && !(values instanceof Promise)) {
      deliver(values);
      return;
    }
    const delivery: Promise<void> = (this.delivery ?? Promise.resolve())
      .then(async () => deliver(await values))
      .catch((error) => console.error(error))
      .finally(() => {
        if (this.delivery === delivery) this.delivery = null;
      });
    this.delivery = delivery;
  }

  private post(frame: MessageFromPage): void {
    const text = JSON.stringify(frame);
    if (text.length > MAX_MESSAGE_BYTES) throw this.refuse();
    if (this.stream) this.stream.send(text);
    else this.link.send(text);
  }

  private refuse(): Error {
    const reason = 'The message is larger than 128 MiB.';
    this.notify({ name: 'refused', reason });
    return new Error(reason);
  }

  /** Prepares a value for sending. Returns a promise only if long byte arrays have to be uploaded first. */
  private pack(value: unknown): TransferredValue | Promise<TransferredValue> {
    const { packed, bytes } = packValueIntoJsonAndBytes(value);
    if (bytes.length === 0) return packed;
    if (bytes.reduce((sum, { length }) => sum + length, 0) > MAX_MESSAGE_BYTES) throw this.refuse();
    if (bytes.every(({ length }) => length <= MAX_INLINE_BYTES)) {
      return { ...packed, attachments: bytes.map(toBase64) };
    }
    return Promise.all(
      bytes.map((each) => (each.length <= MAX_INLINE_BYTES ? toBase64(each) : this.upload(each))),
    ).then((attachments) => ({ ...packed, attachments }));
  }

  private unpack({ attachments = [], ...packed }: TransferredValue): unknown {
    if (attachments.every((each) => typeof each === 'string')) {
      return unpackValue(packed, attachments.map(fromBase64));
    }
    return Promise.all(
      attachments.map((each) =>
        typeof each === 'string' ? fromBase64(each) : this.download(each),
      ),
    ).then((bytes) => unpackValue(packed, bytes));
  }

  private async upload(bytes: Uint8Array): Promise<number> {
    const id = this.nextId++;
    const response = await this.fetch(`${this.link.road}/bytes/${id}`, {
      method: 'POST',
      // Sends a blob, because the browser passes a blob on as a whole, and a byte array only in small, slow pieces.
      body: new this.Bytes([bytes as Uint8Array<ArrayBuffer>]),
    });
    if (!response.ok) throw new Error('The main process refused binary data of a message.');
    return id;
  }

  private async download(id: number): Promise<Uint8Array> {
    const response = await this.fetch(`${this.link.road}/bytes/${id}`);
    if (!response.ok) throw new Error('The binary data of a response is missing.');
    return new Uint8Array(await response.arrayBuffer());
  }
}
