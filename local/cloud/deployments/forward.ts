import {
  Agent,
  request as ask,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import { connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';

export const HERE = '127.0.0.1';
/** Apps end idle connections on their own, some after few seconds: these are given up before. */
const agent = new Agent({ keepAlive: true, timeout: 2000 });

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
  port: number,
  request: IncomingMessage,
  response: ServerResponse,
  withheld: Buffer | null = null,
): Promise<void> {
  return new Promise((resolve, reject) => {
    // Nobody waits any more: the app took its time to start.
    if (response.destroyed) return resolve();
    const forwarded = ask(
      {
        host: HERE,
        port,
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
        forwardRequest(port, request, response, withheld).then(resolve, reject);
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
export function forwardUpgrade(
  port: number,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): Promise<void> {
  return new Promise((resolve) => {
    if (socket.destroyed) return resolve();
    const app = connect(port, HERE, () => {
      const lines = [`${request.method} ${request.url} HTTP/1.1`];
      for (let place = 0; place < request.rawHeaders.length; place += 2) {
        lines.push(`${request.rawHeaders[place]}: ${request.rawHeaders[place + 1]}`);
      }
      app.write(`${lines.join('\r\n')}\r\n\r\n`);
      app.write(head);
      app.pipe(socket).pipe(app);
    });
    const end = () => {
      app.destroy();
      socket.destroy();
      resolve();
    };
    for (const side of [app, socket]) side.once('error', end).once('close', end);
  });
}
