import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import type { WebSocketServer } from 'ws';
import type { Unsubscribe } from '../events';
import type { PageKey } from '../page-messages';
import { waitForBrowserStart } from '../system/startup-progress';
import { MAX_MESSAGE_BYTES } from '../value-serialization';
import type { PageStream } from './guest-service';

type StreamServer = (stream: PageStream) => void;

/**
 * The part of the loopback server that one window's page can use. Its addresses contain a secret key that only this
 * page knows.
 */
export class PageEndpoint {
  readonly key = randomBytes(32).toString('base64url');
  private readonly outgoing = new Map<number, Uint8Array>();
  private readonly incoming = new Map<number, Uint8Array>();
  private readonly streamServers = new Map<string, StreamServer>();
  private readonly streams = new Set<PageStream>();
  private nextId = 1;
  /** Returns whether to withhold a key press from the page, for example because it is a shortcut of the application. */
  shouldWithholdKey: (key: PageKey) => boolean = () => false;

  constructor(
    private readonly origin: Promise<string>,
    readonly complain: (text: string) => void,
  ) {}

  address = async (): Promise<string> => `${await this.origin}/${this.key}`;

  /** Stores bytes for the page, and returns an id with which the page can download them once. */
  storeForDownload(bytes: Uint8Array): number {
    const id = this.nextId++;
    this.outgoing.set(id, bytes);
    return id;
  }

  /**
   * Returns uploaded bytes, and removes them from the server. The page uploads bytes first, and then sends a message
   * that refers to them by this ID.
   */
  takeUploadedBytes(id: number): Uint8Array {
    const bytes = this.incoming.get(id);
    this.incoming.delete(id);
    if (!bytes)
      throw new TypeError(
        'The page sent a message with binary data, but did not upload the data first.',
      );
    return bytes;
  }

  serveStream(name: string, accept: StreamServer): Unsubscribe {
    this.streamServers.set(name, accept);
    return () => {
      if (this.streamServers.get(name) === accept) this.streamServers.delete(name);
    };
  }

  /** Discards all stored bytes. Must be called when the document for which they were stored has closed. */
  reset(): void {
    this.outgoing.clear();
    this.incoming.clear();
  }

  close(): void {
    this.reset();
    for (const stream of Array.from(this.streams)) stream.close();
  }

  handleRequest(request: IncomingMessage, response: ServerResponse, path: string[]): void {
    const [resource, id] = path;
    if (resource === 'key' && request.method === 'POST') {
      this.collect(request, response, (bytes) => {
        const key = JSON.parse(Buffer.from(bytes).toString()) as PageKey;
        response.end(this.shouldWithholdKey(key) ? 'held' : '');
      });
    } else if (resource === 'bytes' && request.method === 'GET') {
      const bytes = this.outgoing.get(Number(id));
      this.outgoing.delete(Number(id));
      if (bytes) response.setHeader('Content-Length', bytes.length);
      else response.statusCode = 410;
      response.end(bytes);
    } else if (resource === 'bytes' && request.method === 'POST') {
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
    onReceived: (bytes: Uint8Array) => void,
  ): void {
    const length = Number(request.headers['content-length'] ?? Number.NaN);
    if (!(length <= MAX_MESSAGE_BYTES)) {
      this.complain('Refused a message of more than 128 MiB.');
      response.writeHead(413, { Connection: 'close' }).end();
      return;
    }
    // Doesn't fill the buffer with zeros, because this takes long for a large message, and the request's data
    // overwrites the whole buffer anyway.
    const bytes = new Uint8Array(Buffer.allocUnsafeSlow(length).buffer);
    let received = 0;
    request.on('data', (chunk: Buffer) => {
      bytes.set(chunk, received);
      received += chunk.length;
    });
    request.on('end', () => {
      if (received !== length) return;
      try {
        onReceived(bytes);
      } catch {
        this.complain('Refused a malformed message from a window to the main process.');
        response.writeHead(400).end();
      }
    });
  }
}

/**
 * A server that only this computer can reach. It transfers data for which the debugging pipe is too slow: large byte
 * arrays, pictures of guest pages, and messages. Pages also ask it, with synchronous requests, whether a key press is a
 * shortcut.
 */
export class LoopbackServer {
  private readonly pages = new Map<string, PageEndpoint>();
  private sockets: Promise<WebSocketServer> | undefined;
  /**
   * Starts to listen only after the browser has been started. No page needs the server before that, and nothing must
   * delay the start of the browser.
   */
  private readonly origin = waitForBrowserStart().then(() => this.listen());

  constructor() {
    // Prevents an unhandled rejection. The failure is reported when a window is opened.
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
    // Loads the WebSocket module in advance, because every page opens a WebSocket as soon as it loads, and would have
    // to wait for the module.
    this.loadWebSocketServer().catch(() => {});
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  private serve(server: Server): void {
    server.on('request', (request, response) => {
      // Allows all origins, because the page's origin depends on how the application was started. The data is protected
      // by the secret key in the path.
      response.setHeader('Access-Control-Allow-Origin', '*');
      response.setHeader('Cache-Control', 'no-store');
      const { page, path } = this.find(request);
      if (page) page.handleRequest(request, response, path);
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
      const sockets = await this.loadWebSocketServer();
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

  private loadWebSocketServer = () => {
    this.sockets ??= import('./web-socket-server').then((module) => module.createWebSocketServer());
    return this.sockets;
  };

  /** Returns the sources that a page's Content Security Policy must allow, so that the page can reach this server. */
  async sources(): Promise<string> {
    const origin = await this.origin;
    return `${origin} ${origin.replace('http', 'ws')}`;
  }

  addPage(complain: (text: string) => void): PageEndpoint {
    const page = new PageEndpoint(this.origin, complain);
    this.pages.set(page.key, page);
    return page;
  }

  dismiss(page: PageEndpoint): void {
    page.close();
    this.pages.delete(page.key);
  }

  private find(request: IncomingMessage): { page: PageEndpoint | undefined; path: string[] } {
    const [, key = '', ...path] = (request.url ?? '').split('/');
    return { page: this.pages.get(key), path };
  }
}
