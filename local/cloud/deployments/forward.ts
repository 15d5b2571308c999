import {
  Agent,
  request as ask,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { connectToOwn } from '../is-own-program';

export const HERE = '127.0.0.1';
/** Where an app listens, and the process that was started for it. */
export interface AppPlace {
  port: number;
  pid?: number;
}

class OwnAgent extends Agent {
  override createConnection(
    { port, pid }: AppPlace,
    callback?: (error: Error | null, socket: Duplex) => void,
  ): undefined {
    const tell = callback as (error: Error | null, socket?: Duplex) => void;
    connectToOwn(port, pid).then((socket) => tell(null, socket), tell);
  }
}

/** Apps end idle connections on their own, some after few seconds: these are given up before. */
const agent = new OwnAgent({ keepAlive: true, timeout: 2000 });

/** Between two programs each connection is an affair of its own. */
function withoutConnection(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { connection, 'keep-alive': _, ...rest } = headers;
  return rest;
}

/** Asks for the whole file as it is, with which an answer can be compared. */
function askingForAll(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { range, 'accept-encoding': _, ...rest } = headers;
  return rest;
}

async function answerUnless(
  withheld: Buffer,
  answer: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const text = await buffer(answer);
  if (text.equals(withheld)) response.writeHead(404).end('Not found.\n');
  else response.writeHead(answer.statusCode ?? 502, withoutConnection(answer.headers)).end(text);
}

/**
 * Brings a request to the app, and its answer back unless that is the file to be withheld; fails only while
 * nothing was answered.
 */
export function forwardRequest(
  app: AppPlace,
  request: IncomingMessage,
  response: ServerResponse,
  withheld: Buffer | null = null,
): Promise<void> {
  return new Promise((resolve, reject) => {
    // Nobody waits any more: the app took its time to start.
    if (response.destroyed) return resolve();
    const forwarded = ask(
      {
        ...app,
        host: HERE,
        agent,
        method: request.method,
        path: request.url,
        headers: withoutConnection(withheld ? askingForAll(request.headers) : request.headers),
      },
      (answer) => {
        if (withheld) {
          answerUnless(withheld, answer, response).catch(() => response.destroy());
          return;
        }
        // A short answer leaves as one piece. Its own cork has Node.js 22 end it before its last pieces.
        const { socket } = response;
        socket?.cork();
        setImmediate(() => socket?.uncork());
        response.writeHead(
          answer.statusCode ?? 502,
          answer.statusMessage,
          withoutConnection(answer.headers),
        );
        answer.pipe(response);
        answer.once('error', () => response.destroy());
      },
    );
    forwarded.once('error', (error) => {
      const isRead = request.method === 'GET' || request.method === 'HEAD';
      if (response.headersSent) response.destroy();
      // The app has just given up this connection; a read can be asked for again.
      else if (forwarded.reusedSocket && isRead) {
        forwardRequest(app, request, response, withheld).then(resolve, reject);
      } else reject(error);
    });
    response.once('close', () => {
      // The connection of a whole answer serves the next request.
      if (!response.writableFinished) forwarded.destroy();
      resolve();
    });
    const hasBody = request.headers['content-length'] ?? request.headers['transfer-encoding'];
    if (hasBody === undefined) forwarded.end();
    else request.pipe(forwarded);
  });
}

/** Brings a websocket to the app: from here on both sides talk to each other. */
export async function forwardUpgrade(
  { port, pid }: AppPlace,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): Promise<void> {
  socket.once('error', () => socket.destroy());
  const app = await connectToOwn(port, pid).catch(() => null);
  if (!app) {
    socket.destroy();
    return;
  }
  return new Promise((resolve) => {
    const lines = [`${request.method} ${request.url} HTTP/1.1`];
    for (let place = 0; place < request.rawHeaders.length; place += 2) {
      lines.push(`${request.rawHeaders[place]}: ${request.rawHeaders[place + 1]}`);
    }
    const end = () => {
      app.destroy();
      socket.destroy();
      resolve();
    };
    for (const side of [app, socket]) side.once('error', end).once('close', end);
    if (socket.destroyed) return end();
    app.write(`${lines.join('\r\n')}\r\n\r\n`);
    app.write(head);
    app.pipe(socket).pipe(app);
  });
}
