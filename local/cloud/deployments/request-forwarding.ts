import {
  Agent,
  request as ask,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { connectToOwnProgram } from '../program-owner';
import { formatHttpHead, refuseWebsocket } from '../websockets';
import type { ResponseCheck } from './response-checks';

export const LOOPBACK_ADDRESS = '127.0.0.1';
/** Where an app listens, and the process that was started for it. */
export interface AppServer {
  port: number;
  pid?: number;
}

class OwnAgent extends Agent {
  override createConnection(
    { port, pid }: AppServer,
    callback?: (error: Error | null, socket: Duplex) => void,
  ): undefined {
    const tell = callback as (error: Error | null, socket?: Duplex) => void;
    connectToOwnProgram(port, pid).then((socket) => tell(null, socket), tell);
  }
}

/** Apps end idle connections on their own, some after few seconds: these are given up before. */
const agent = new OwnAgent({ keepAlive: true, timeout: 2000 });

/** Between two programs each connection is an affair of its own. */
function withoutConnection(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { connection, 'keep-alive': _, ...rest } = headers;
  return rest;
}

/** Asks for the whole file as it is, so that the answer can be compared with a private file. */
function askingForAll(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { range, ...rest } = headers;
  return { ...rest, 'accept-encoding': 'identity' };
}

/** Sends an answer of which `read` was already taken. */
function sendAnswer(answer: IncomingMessage, response: ServerResponse, read?: Buffer): void {
  // A short answer leaves as one piece. Its own cork has Node.js 22 end it before its last pieces.
  const { socket } = response;
  socket?.cork();
  setImmediate(() => socket?.uncork());
  response.writeHead(
    answer.statusCode ?? 502,
    answer.statusMessage,
    withoutConnection(answer.headers),
  );
  if (read?.length) response.write(read);
  if (answer.readableEnded) response.end();
  else answer.pipe(response);
}

async function sendUnlessPrivate(
  answer: IncomingMessage,
  response: ServerResponse,
  check: ResponseCheck,
): Promise<void> {
  const read = await check(answer);
  if (read) return sendAnswer(answer, response, read);
  response.writeHead(404).end('Not found.\n');
  // The connection of a whole answer serves the next request.
  if (answer.complete) answer.resume();
  else answer.destroy();
}

/** Sends a request to the app, and the app's answer back if it passes the check. Rejects only before an answer. */
export function forwardRequest(
  app: AppServer,
  request: IncomingMessage,
  response: ServerResponse,
  check: ResponseCheck | null = null,
): Promise<void> {
  return new Promise((resolve, reject) => {
    // Nobody waits any more: the app took its time to start.
    if (response.destroyed) return resolve();
    const forwarded = ask(
      {
        ...app,
        host: LOOPBACK_ADDRESS,
        agent,
        // An answer to HEAD has nothing to compare.
        method: check && request.method === 'HEAD' ? 'GET' : request.method,
        path: request.url,
        headers: withoutConnection(check ? askingForAll(request.headers) : request.headers),
      },
      (answer) => {
        answer.once('error', () => response.destroy());
        if (check) sendUnlessPrivate(answer, response, check).catch(() => response.destroy());
        else sendAnswer(answer, response);
      },
    );
    forwarded.once('error', (error) => {
      const isRead = request.method === 'GET' || request.method === 'HEAD';
      if (response.headersSent) response.destroy();
      // The app has just given up this connection; a read can be asked for again.
      else if (forwarded.reusedSocket && isRead) {
        forwardRequest(app, request, response, check).then(resolve, reject);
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

/**
 * Connects a WebSocket to the app. If the app doesn't switch protocols, the visitor gets only its status: the
 * answer could be a private file, and further requests on the same connection would reach the app unchecked.
 */
export function forwardUpgrade(
  app: AppServer,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): Promise<void> {
  return new Promise((resolve) => {
    const { method, url: path, headers } = request;
    const forwarded = ask({ ...app, host: LOOPBACK_ADDRESS, agent: new OwnAgent(), method, path, headers });
    const end = () => {
      forwarded.destroy();
      socket.destroy();
      resolve();
    };
    forwarded.once('error', end);
    socket.once('error', end).once('close', end);
    forwarded.once('response', ({ statusCode, statusMessage }) => {
      refuseWebsocket(socket.once('finish', end), `${statusCode} ${statusMessage}`);
    });
    forwarded.once('upgrade', ({ statusCode, statusMessage, rawHeaders }, appSocket, appHead) => {
      appSocket.once('error', end).once('close', end);
      socket.write(formatHttpHead(`HTTP/1.1 ${statusCode} ${statusMessage}`, rawHeaders), 'latin1');
      socket.write(appHead);
      appSocket.write(head);
      appSocket.pipe(socket).pipe(appSocket);
    });
    if (socket.destroyed) end();
    else forwarded.end();
  });
}
