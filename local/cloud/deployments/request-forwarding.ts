import {
  Agent,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
  request as sendRequest,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { connectToProgramOfCurrentUser } from '../program-owner';
import { formatHttpHead, refuseWebsocket } from '../websockets';
import type { ResponseCheck } from './response-checks';

export const LOOPBACK_ADDRESS = '127.0.0.1';
/** The port on which an app listens, and the process that was started for it. */
export interface AppServer {
  port: number;
  pid?: number;
}

class OwnAgent extends Agent {
  override createConnection(
    { port, pid }: AppServer,
    callback?: (error: Error | null, socket: Duplex) => void,
  ): undefined {
    const done = callback as (error: Error | null, socket?: Duplex) => void;
    connectToProgramOfCurrentUser(port, pid).then((socket) => done(null, socket), done);
  }
}

/**
 * Closes idle connections after two seconds, before the app does. Otherwise, an app might close a connection just as a
 * request is sent on it.
 */
const agent = new OwnAgent({ keepAlive: true, timeout: 2000 });

/** Removes the hop-by-hop headers, which apply only to a single connection. */
function removeConnectionHeaders(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { connection, 'keep-alive': _, ...rest } = headers;
  return rest;
}

/** Asks the app for a complete, uncompressed response, so that Vostrel can check whether it contains a private file. */
function requestWholeFile(headers: OutgoingHttpHeaders): OutgoingHttpHeaders {
  const { range, ...rest } = headers;
  return { ...rest, 'accept-encoding': 'identity' };
}

/** Sends an app's response to the visitor. `firstPart` is the part of its content that was already read. */
function sendResponse(
  answer: IncomingMessage,
  response: ServerResponse,
  firstPart: Buffer = Buffer.alloc(0),
): void {
  // Sends a short response in one piece. Corks the socket, because `response.cork` would make Node.js 22 end the
  // response too early.
  const { socket } = response;
  socket?.cork();
  setImmediate(() => socket?.uncork());
  response.writeHead(
    answer.statusCode ?? 502,
    answer.statusMessage,
    removeConnectionHeaders(answer.headers),
  );
  if (firstPart.length > 0) response.write(firstPart);
  if (answer.readableEnded) response.end();
  else answer.pipe(response);
}

/** Sends the app's response to the visitor, or status 404 if the response reveals a private file. */
async function sendUnlessPrivate(
  answer: IncomingMessage,
  response: ServerResponse,
  check: ResponseCheck,
): Promise<void> {
  const firstPart = await check(answer);
  if (firstPart) {
    sendResponse(answer, response, firstPart);
    return;
  }
  response.writeHead(404).end('Not found.\n');
  // If the app's whole response has arrived, discards the unread part, so that the connection can be reused.
  if (answer.complete) answer.resume();
  else answer.destroy();
}

/**
 * Forwards a request to the app, and the app's response to the visitor. If `check` finds a private file in the
 * response, the visitor gets the error 404 instead. The promise is rejected only if the app doesn't respond.
 */
export function forwardRequest(
  app: AppServer,
  request: IncomingMessage,
  response: ServerResponse,
  check: ResponseCheck | null = null,
): Promise<void> {
  return new Promise((resolve, reject) => {
    // The visitor may have left while the app was starting.
    if (response.destroyed) return resolve();
    const forwarded = sendRequest(
      {
        ...app,
        host: LOOPBACK_ADDRESS,
        agent,
        // Sends GET instead of HEAD, because the check needs the content of the response.
        method: check && request.method === 'HEAD' ? 'GET' : request.method,
        path: request.url,
        headers: removeConnectionHeaders(
          check ? requestWholeFile(request.headers) : request.headers,
        ),
      },
      (answer) => {
        answer.once('error', () => response.destroy());
        if (check) sendUnlessPrivate(answer, response, check).catch(() => response.destroy());
        else sendResponse(answer, response);
      },
    );
    forwarded.once('error', (error) => {
      const isReadOnly = request.method === 'GET' || request.method === 'HEAD';
      // The app may have closed an idle connection. Requests that only read can safely be repeated.
      const canRepeat = forwarded.reusedSocket && isReadOnly;
      if (response.headersSent) response.destroy();
      else if (canRepeat) forwardRequest(app, request, response, check).then(resolve, reject);
      else reject(error);
    });
    response.once('close', () => {
      // Closes the connection to the app if the response is incomplete. After a complete response, the connection is
      // reused.
      if (!response.writableFinished) forwarded.destroy();
      resolve();
    });
    const hasBody = request.headers['content-length'] ?? request.headers['transfer-encoding'];
    if (hasBody === undefined) forwarded.end();
    else request.pipe(forwarded);
  });
}

/**
 * Connects a WebSocket to the app. If the app refuses it, the visitor receives only the status, because the response
 * could contain a private file.
 */
export function forwardUpgradeRequest(
  app: AppServer,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): Promise<void> {
  return new Promise((resolve) => {
    const { method, url: path, headers } = request;
    const forwarded = sendRequest({
      ...app,
      host: LOOPBACK_ADDRESS,
      agent: new OwnAgent(),
      method,
      path,
      headers,
    });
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
