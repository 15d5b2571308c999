import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Parameters<Method extends keyof Commands> = Commands[Method]['paramsType'];
type Result<Method extends keyof Commands> = Commands[Method]['returnType'];

export class ProtocolError extends Error {
  constructor(
    readonly method: string,
    message: string,
    readonly code: number | null = null,
  ) {
    super(`${method}: ${message}`);
    this.name = 'ProtocolError';
  }
}

/** The maximum length of a message. Parsing a longer one would block or crash the main process. */
const LONGEST_MESSAGE = 128 * 1024 * 1024;

interface Pending {
  method: string;
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

type Listener = (params: unknown, sessionId: string | undefined) => void;

/**
 * The connection to a browser through its debugging pipe. It carries JSON messages that each end with a NUL byte.
 * Pages, guest pages and workers are sessions on this connection, identified by their session IDs.
 */
export class ProtocolConnection {
  private nextId = 1;
  private readonly pending = new Map<number, Pending>();
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly closeListeners = new Set<() => void>();
  private chunks: Buffer[] = [];
  private length = 0;
  private hasRefused = false;
  private closed = false;

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    fromBrowser.on('data', (chunk: Buffer) => this.receive(chunk));
    fromBrowser.on('close', () => this.close());
    fromBrowser.on('error', () => this.close());
    // Closes the connection after a failed write, because that means that the browser has ended.
    toBrowser.on('error', () => this.close());
  }

  get isClosed(): boolean {
    return this.closed;
  }

  send<Method extends keyof Commands>(
    method: Method,
    params?: Parameters<Method>[0],
    sessionId?: string,
  ): Promise<Result<Method>> {
    return this.sendRaw(method, params, sessionId) as Promise<Result<Method>>;
  }

  /** Calls a method of the debugging protocol. Unlike `send`, accepts method names that are only known at run time. */
  sendRaw(method: string, params?: unknown, sessionId?: string): Promise<unknown> {
    if (this.closed) return Promise.reject(new ProtocolError(method, 'the browser has ended'));
    const id = this.nextId++;
    return new Promise((resolve, reject) => {
      this.pending.set(id, { method, sessionId, resolve, reject });
      this.toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /**
   * Listens to an event of one session, or of the browser itself if no session is given. Returns a function that
   * removes the listener.
   */
  on<Name extends keyof Events>(
    name: Name,
    listener: (params: Events[Name][0]) => void,
    sessionId?: string,
  ): () => void {
    return this.onAny(name, sessionId, (params) => listener(params as Events[Name][0]));
  }

  /** Listens to all events of one session. Returns a function that removes the listener. */
  onEvery(
    sessionId: string,
    listener: (method: string, params: Record<string, unknown>) => void,
  ): () => void {
    return this.onAny('*', sessionId, (event) => {
      const { method, params } = event as { method: string; params: Record<string, unknown> };
      listener(method, params);
    });
  }

  onClose(listener: () => void): () => void {
    this.closeListeners.add(listener);
    return () => this.closeListeners.delete(listener);
  }

  private onAny(name: string, sessionId: string | undefined, listener: Listener): () => void {
    const key = `${sessionId ?? ''}/${name}`;
    const listeners = this.listeners.get(key) ?? new Set();
    this.listeners.set(key, listeners);
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(key) === listeners) this.listeners.delete(key);
    };
  }

  private receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      this.collect(chunk.subarray(start, end));
      const parts = this.chunks;
      const isTooLong = this.length > LONGEST_MESSAGE;
      this.chunks = [];
      this.length = 0;
      start = end + 1;
      if (isTooLong) this.refuse(parts);
      else this.dispatch(Buffer.concat(parts).toString('utf8'));
    }
    if (start < chunk.length) this.collect(chunk.subarray(start));
  }

  /**
   * Adds a part to the current message. If the message becomes too long, keeps only its beginning, which contains the
   * request ID.
   */
  private collect(part: Buffer): void {
    const fits = this.length <= LONGEST_MESSAGE;
    this.length += part.length;
    if (fits) this.chunks.push(part);
    if (this.length > LONGEST_MESSAGE) this.chunks.length = Math.min(this.chunks.length, 1);
  }

  private refuse([beginning]: Buffer[]): void {
    const id = Number(/^\{"id":(\d+)/.exec(beginning?.toString('latin1', 0, 40) ?? '')?.[1]);
    const pending = this.pending.get(id);
    this.pending.delete(id);
    pending?.reject(new ProtocolError(pending.method, 'the answer is larger than 128 MiB'));
    if (!pending && !this.hasRefused) {
      this.hasRefused = true;
      console.warn('[browser] Refused a message of more than 128 MiB.');
    }
  }

  private dispatch(text: string): void {
    const message = JSON.parse(text) as {
      id?: number;
      method?: string;
      params?: unknown;
      result?: unknown;
      error?: { message: string; code: number };
      sessionId?: string;
    };
    if (message.id !== undefined) {
      const pending = this.pending.get(message.id);
      this.pending.delete(message.id);
      if (!pending) return;
      if (message.error) {
        pending.reject(
          new ProtocolError(pending.method, message.error.message, message.error.code),
        );
      } else {
        pending.resolve(message.result);
      }
      return;
    }
    if (!message.method) return;
    const session = message.sessionId ?? '';
    this.emit(`${session}/${message.method}`, message.params, message.sessionId);
    this.emit(
      `${session}/*`,
      { method: message.method, params: message.params },
      message.sessionId,
    );
    if (message.method === 'Target.detachedFromTarget') {
      this.forget((message.params as { sessionId: string }).sessionId);
    }
  }

  /** Rejects the pending requests of a session that has ended, and removes its listeners. */
  private forget(sessionId: string): void {
    for (const [id, pending] of this.pending) {
      if (pending.sessionId !== sessionId) continue;
      this.pending.delete(id);
      pending.reject(new ProtocolError(pending.method, 'the page is gone'));
    }
    for (const key of this.listeners.keys()) {
      if (key.startsWith(`${sessionId}/`)) this.listeners.delete(key);
    }
  }

  private emit(key: string, params: unknown, sessionId: string | undefined): void {
    for (const listener of Array.from(this.listeners.get(key) ?? [])) {
      try {
        listener(params, sessionId);
      } catch (error) {
        // Catches the error, so that the other listeners still receive the event.
        console.error('[browser] A listener of the browser failed:', error);
      }
    }
  }

  private close(): void {
    if (this.closed) return;
    this.closed = true;
    for (const { method, reject } of this.pending.values()) {
      reject(new ProtocolError(method, 'the browser has ended'));
    }
    this.pending.clear();
    for (const listener of Array.from(this.closeListeners)) listener();
    this.closeListeners.clear();
    this.listeners.clear();
  }
}
