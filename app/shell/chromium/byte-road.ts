import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import type { WebSocketServer } from 'ws';
import { LARGEST_MESSAGE } from '../carried-values';
import type { Unsubscribe } from '../events';
import type { PageKey } from '../page-frames';
import { afterLaunch } from '../system/after-start';
import type { PageStream } from './guest-service';

type StreamServer = (stream: PageStream) => void;

/** What one window's page reaches on the loopback listener, under a key that only it has. */
export class PageRoad {
  readonly key = randomBytes(32).toString('base64url');
  private readonly outgoing = new Map<number, Uint8Array>();
  private readonly incoming = new Map<number, Uint8Array>();
  private readonly streamServers = new Map<string, StreamServer>();
  private readonly streams = new Set<PageStream>();
  private nextId = 1;
  /** Whether a key pressed in the page is held back from it. */
  judgeKey: (key: PageKey) => boolean = () => false;

  constructor(
    private readonly origin: Promise<string>,
    readonly complain: (text: string) => void,
  ) {}

  /** The address that the page's scripts are given. */
  address = async (): Promise<string> => `${await this.origin}/${this.key}`;

  offer(bytes: Uint8Array): number {
    const id = this.nextId++;
    this.outgoing.set(id, bytes);
    return id;
  }

  /** Bytes that the page has sent ahead of its message; each can be taken once. */
  take(id: number): Uint8Array {
    const bytes = this.incoming.get(id);
    this.incoming.delete(id);
    if (!bytes) throw new TypeError('Byte arrays are missing.');
    return bytes;
  }

  serveStream(name: string, accept: StreamServer): Unsubscribe {
    this.streamServers.set(name, accept);
    return () => {
      if (this.streamServers.get(name) === accept) this.streamServers.delete(name);
    };
  }

  /** The document is gone, and with it whoever would have fetched these. Its streams end by themselves. */
  reset(): void {
    this.outgoing.clear();
    this.incoming.clear();
  }

  close(): void {
    this.reset();
    for (const stream of Array.from(this.streams)) stream.close();
  }

  answer(request: IncomingMessage, response: ServerResponse, path: string[]): void {
    const [what, id] = path;
    if (what === 'key' && request.method === 'POST') {
      this.collect(request, response, (bytes) => {
        const key = JSON.parse(Buffer.from(bytes).toString()) as PageKey;
        response.end(this.judgeKey(key) ? 'held' : '');
      });
    } else if (what === 'bytes' && request.method === 'GET') {
      const bytes = this.outgoing.get(Number(id));
      this.outgoing.delete(Number(id));
      if (bytes) response.setHeader('Content-Length', bytes.length);
      else response.statusCode = 410;
      response.end(bytes);
    } else if (what === 'bytes' && request.method === 'POST') {
      this.collect(request, response, (bytes) => {
        this.incoming.set(Number(id), bytes);
        response.end();
      });
    } else {
      response.writeHead(404).end();
    }
  }

  acceptStream(name: string, stream: PageStream): void {
    const accept = this.streamServers.get(name);
    if (!accept) {
      stream.close();
      return;
    }
    this.streams.add(stream);
    stream.onClose(() => this.streams.delete(stream));
    accept(stream);
  }

  private collect(
    request: IncomingMessage,
    response: ServerResponse,
    use: (bytes: Uint8Array) => void,
  ): void {
    const length = Number(request.headers['content-length'] ?? Number.NaN);
    if (!(length <= LARGEST_MESSAGE)) {
      this.complain('Refused a message of more than 128 MiB.');
      response.writeHead(413, { Connection: 'close' }).end();
      return;
    }
    // Left as it comes, since every byte of it is written: clearing this much takes its time.
    const bytes = new Uint8Array(Buffer.allocUnsafeSlow(length).buffer);
    let received = 0;
    request.on('data', (chunk: Buffer) => {
      bytes.set(chunk, received);
      received += chunk.length;
    });
    request.on('end', () => {
      if (received !== length) return;
      try {
        use(bytes);
      } catch {
        this.complain('Refused a malformed message.');
        response.writeHead(400).end();
      }
    });
  }
}

/**
 * The loopback listener for what is too large or too quick for the debugging pipe: byte arrays,
 * pictures of guests, and the one question that a page cannot wait for.
 */
export class ByteRoad {
  private readonly pages = new Map<string, PageRoad>();
  private sockets: Promise<WebSocketServer> | undefined;
  /** The first page needs it only once its browser runs, which takes longest of all. */
  private readonly origin = afterLaunch().then(() => this.listen());

  constructor() {
    // Whoever opens a window hears of it.
    this.origin.catch(() => {});
  }

  private async listen(): Promise<string> {
    const { createServer } = await import('node:http');
    const server = createServer({ keepAliveTimeout: 60_000 });
    this.serve(server);
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(0, '127.0.0.1', resolve);
    });
    server.unref();
    // Each page asks for a stream as it begins. To read them only then would hold up its own files.
    this.readSockets().catch(() => {});
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  private serve(server: Server): void {
    server.on('request', (request, response) => {
      // The key in the path is the guard; the page's origin differs between run modes.
      response.setHeader('Access-Control-Allow-Origin', '*');
      response.setHeader('Cache-Control', 'no-store');
      const { page, path } = this.find(request);
      if (page) page.answer(request, response, path);
      else response.writeHead(404).end();
    });
    server.on('upgrade', async (request, socket: Socket, head) => {
      const { page, path } = this.find(request);
      if (!page || path[0] !== 'stream') {
        socket.destroy();
        return;
      }
      socket.setNoDelay(true);
      socket.on('error', () => socket.destroy());
      const sockets = await this.readSockets();
      sockets.handleUpgrade(request, socket, head, (webSocket) => {
        webSocket.on('error', () => webSocket.terminate());
        page.acceptStream(decodeURIComponent(path[1] ?? ''), {
          send: (data) => webSocket.send(data),
          get pendingBytes() {
            return webSocket.bufferedAmount;
          },
          onMessage: (listener) => {
            webSocket.on('message', (data: Buffer, isBinary) =>
              listener(isBinary ? data : data.toString()),
            );
          },
          onClose: (listener) => {
            webSocket.on('close', () => listener());
          },
          close: () => webSocket.close(),
        });
      });
    });
  }

  private readSockets = () => {
    this.sockets ??= import('./socket-server').then((module) => module.createSocketServer());
    return this.sockets;
  };

  /** What a page's policy must let through. */
  async sources(): Promise<string> {
    const origin = await this.origin;
    return `${origin} ${origin.replace('http', 'ws')}`;
  }

  admit(complain: (text: string) => void): PageRoad {
    const page = new PageRoad(this.origin, complain);
    this.pages.set(page.key, page);
    return page;
  }

  dismiss(page: PageRoad): void {
    page.close();
    this.pages.delete(page.key);
  }

  private find(request: IncomingMessage): { page: PageRoad | undefined; path: string[] } {
    const [, key = '', ...path] = (request.url ?? '').split('/');
    return { page: this.pages.get(key), path };
  }
}
