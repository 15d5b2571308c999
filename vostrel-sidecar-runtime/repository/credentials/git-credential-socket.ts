/*
 * Serves the credential protocol on a Unix socket. `receive` admits a connection and collects its
 * bytes until the client ends its side, `serve` checks the request with `operationOf`, and then
 * the credential is read from the cache or the cache is cleared. Failures travel back as a bare
 * code in `error`. After `close`, the instance can't be used again, because its cache is closed
 * too.
 */
import { createServer, type Server, type Socket } from 'node:net';
import { isRecord } from '../../../base/common/is-record';
import { RepositoryFailure, type RepositoryFailureCode } from '../repository-failure';
import type { GitCredentialCache } from './git-credential-cache';

const MOST_AT_ONCE = 4;
const IDLE_MS = 50_000;
const LARGEST_REQUEST_BYTES = 8192;
const REQUEST_PROPERTIES = ['protocol', 'host', 'path', 'operation'];

const refusal = (code: RepositoryFailureCode) => new RepositoryFailure(code, '');
const codeOf = (error: unknown): RepositoryFailureCode =>
  error instanceof RepositoryFailure ? error.code : 'SERVICE_UNAVAILABLE';

/**
 * Returns the operation that git requests. Throws an error if the request is invalid or concerns another repository.
 */
function operationOf(request: Buffer, { protocol, host, pathname }: URL): 'get' | 'erase' {
  // With `fatal`, invalid UTF-8 throws an error instead of turning into replacement characters.
  const parsedRequest: unknown = JSON.parse(
    new TextDecoder('utf-8', { fatal: true }).decode(request),
  );
  if (!isRecord(parsedRequest)) throw refusal('INVALID_ARGUMENT');
  const { operation } = parsedRequest;
  const names = Object.keys(parsedRequest);
  const hasExpectedProperties =
    names.length === REQUEST_PROPERTIES.length &&
    REQUEST_PROPERTIES.every((name) => names.includes(name));
  if (!hasExpectedProperties || (operation !== 'get' && operation !== 'erase')) {
    throw refusal('INVALID_ARGUMENT');
  }
  // For the pathname "/01/a.git", both "01/a.git" and "01/a" are accepted.
  const path = pathname.slice(1);
  const isSameRepository =
    parsedRequest.protocol === protocol.slice(0, -1) &&
    parsedRequest.host === host &&
    [path, path.replace(/\.git$/, '')].includes(String(parsedRequest.path));
  if (!isSameRepository) throw refusal('ACCESS_DENIED');
  return operation;
}

/** Responds to git's requests for the credential of one repository. Each connection carries one request. */
export class GitCredentialSocket {
  /**
   * The client ends its side to mark the end of the request. Without `allowHalfOpen`, Node would
   * then end this side too, before the answer is ready.
   */
  private readonly server: Server = createServer({ allowHalfOpen: true }, (socket) =>
    this.receive(socket),
  );
  private readonly sockets = new Set<Socket>();
  private readonly served = new Set<Socket>();
  /**
   * Counted apart from `served`, because a retrieval goes on after its client has disconnected and
   * would otherwise escape the limit.
   */
  private retrievals = 0;
  private isClosed = false;

  constructor(
    private readonly repository: URL,
    private readonly credentials: GitCredentialCache,
  ) {}

  listen(path: string): Promise<void> {
    return new Promise((resolve, reject) => {
      this.server.once('error', reject);
      this.server.listen(path, resolve);
    });
  }

  async close(): Promise<void> {
    this.isClosed = true;
    this.credentials.close();
    // The server finishes closing only when no connection is left, so open ones are destroyed
    // first.
    for (const socket of this.sockets) socket.destroy();
    if (!this.server.listening) return;
    await new Promise((resolve) => this.server.close(resolve));
  }

  private receive(socket: Socket): void {
    this.sockets.add(socket);
    // Without a listener, an error on one connection would be thrown as an uncaught exception.
    socket.on('error', () => {});
    socket.once('close', () => {
      this.sockets.delete(socket);
      this.served.delete(socket);
    });
    socket.setTimeout(IDLE_MS, () => socket.destroy());
    const respond = (result: object) => {
      if (socket.writable) socket.end(`${JSON.stringify(result)}\n`);
    };
    const isSaturated = this.served.size >= MOST_AT_ONCE || this.retrievals >= MOST_AT_ONCE;
    if (this.isClosed || isSaturated) {
      respond({ error: this.isClosed ? 'EXECUTION_UNAVAILABLE' : 'RATE_LIMITED' });
      // Discards the unread request, because the socket can't reach its end while data is waiting.
      socket.resume();
      return;
    }

    this.served.add(socket);
    const chunks: Buffer[] = [];
    let size = 0;
    socket.on('data', (chunk: Buffer) => {
      chunks.push(chunk);
      size += chunk.length;
      if (size > LARGEST_REQUEST_BYTES) socket.destroy();
    });
    socket.once('end', async () => {
      if (size <= LARGEST_REQUEST_BYTES) respond(await this.serve(Buffer.concat(chunks)));
    });
  }

  private async serve(request: Buffer): Promise<object> {
    if (this.retrievals >= MOST_AT_ONCE) return { error: 'RATE_LIMITED' };
    this.retrievals += 1;
    try {
      if (operationOf(request, this.repository) === 'get') return await this.read();
      this.credentials.clear();
      return { erased: true };
    } catch (error) {
      return { error: codeOf(error) };
    } finally {
      this.retrievals -= 1;
    }
  }

  private async read(): Promise<object> {
    try {
      const { username, password, expiresAtUnixSeconds } = await this.credentials.read();
      // `JSON.stringify` omits the expiry if it is undefined, and the helper program then prints
      // no line for it.
      return { username, password, password_expiry_utc: expiresAtUnixSeconds };
    } catch (error) {
      if (['EXECUTION_UNAVAILABLE', 'ACCESS_DENIED'].includes(codeOf(error))) {
        this.credentials.clear();
      }
      throw error;
    }
  }
}
