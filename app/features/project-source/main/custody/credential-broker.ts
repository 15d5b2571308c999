import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import { SharedFlights } from '../../../../../base/common/single-flight';
import {
  forgeRemoteUrl,
  isProjectId,
  sameRemote,
} from '../../../../../base/common/vostrel-git-addresses';
import {
  ensurePrivateDirectory,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../../base/node/private-file';
import { isSameSecret } from '../../../../../base/node/same-secret';
import type { ManagedGitConnection } from '../publishing/managed-remote';
import { type ForgeCustodyClient, isWriteToken } from './forge-custody-client';

export interface ForgeCredentialBrokerOptions {
  client: Pick<ForgeCustodyClient, 'mintWrite'>;
  /** Renews the user's sign-in if needed. Throws if that isn't possible. */
  refreshAuth: () => Promise<unknown>;
  userDataPath: string;
  /** The path of the credential helper program that git starts. */
  helperPath: string;
  now?: () => number;
}

const MAX_BODY_BYTES = 8192;
const MIN_LIFETIME_MS = 60_000;

class CredentialRefusedError extends Error {
  constructor(readonly status: number) {
    super('credential unavailable');
  }
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new CredentialRefusedError(413);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

/** Parses git's request for a credential, and returns the address and the project ID of the repository. */
function parseCredentialRequest(body: string) {
  const fields = new URLSearchParams(body);
  const protocol = fields.get('protocol');
  const host = fields.get('host');
  const path = (fields.get('path') ?? '').replace(/^\/+/, '');
  const projectId = path
    .replace(/\.git\/?$/, '')
    .split('/')
    .at(-1);
  if (protocol !== 'https' || !host || !isProjectId(projectId))
    throw new CredentialRefusedError(400);
  return { projectId, url: `https://${host}/${path}` };
}

/**
 * A local server that gives git the credentials for Vostrel Git, even if the user runs git in a terminal. It only
 * answers programs that can read the secret in a private file.
 */
export class ForgeCredentialBroker {
  private readonly descriptor: string;
  private readonly starts = new SharedFlights<void>();
  private server: Server | null = null;
  private nonce: string | null = null;

  constructor(private readonly options: ForgeCredentialBrokerOptions) {
    this.descriptor = join(options.userDataPath, 'forge-git', 'credential-broker');
  }

  /**
   * Returns the value for git's setting `credential.helper`. Git's requests to store or erase credentials are ignored.
   */
  helperCommand(): string {
    const [program, descriptor] = [this.options.helperPath, this.descriptor].map(quoteForShell);
    return `!f() { [ "$1" = get ] || exit 0; exec ${program} "$@" --broker ${descriptor}; }; f`;
  }

  /** Returns the settings by which a project's checkout connects to Vostrel Git. */
  connectionFor(
    projectId: string,
    { pushBaseUrl, certificate }: { pushBaseUrl: string; certificate: string | null },
  ): ManagedGitConnection {
    return {
      remoteUrl: forgeRemoteUrl(pushBaseUrl, projectId),
      credentialHelper: this.helperCommand(),
      certificate,
    };
  }

  async start(): Promise<void> {
    if (!this.server) await this.starts.run('', () => this.startOnce());
  }

  async stop(): Promise<void> {
    if (this.starts.isUnderWay('')) await this.start().catch(() => {});
    this.nonce = null;
    await removeFileIfPresent(this.descriptor).catch(() => {});
    this.server?.close();
    this.server?.closeAllConnections();
    this.server = null;
  }

  private async startOnce(): Promise<void> {
    const server = createServer((request, response) => void this.answer(request, response));
    server.on('clientError', (_error, socket) => socket.destroy());
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(0, '127.0.0.1', resolve);
    });
    const { port } = server.address() as AddressInfo;
    const nonce = randomBytes(32).toString('hex');
    try {
      await ensurePrivateDirectory(join(this.descriptor, '..'));
      const lines = ['version=1', `port=${port}`, `nonce=${nonce}`, ''];
      await writePrivateFileAtomically(this.descriptor, lines.join('\n'));
    } catch (error) {
      server.close();
      throw error;
    }
    this.nonce = nonce;
    this.server = server;
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const headers = { 'content-type': 'text/plain', 'cache-control': 'no-store' };
    try {
      const token = await this.findToken(request);
      response.writeHead(200, { ...headers, pragma: 'no-cache' });
      response.end(`username=x-access-token\npassword=${token}\n\n`);
    } catch (error) {
      const status = error instanceof CredentialRefusedError ? error.status : 503;
      response.writeHead(status, { ...headers, connection: 'close' });
      response.end('credential unavailable\n');
      request.resume();
    }
  }

  private async findToken(request: IncomingMessage): Promise<string> {
    const { method, url, headers, socket } = request;
    const isRightRequest = method === 'POST' && url === '/credential';
    const isLocal = socket.remoteAddress === '127.0.0.1';
    const knowsSecret =
      this.nonce !== null && isSameSecret(headers.authorization ?? '', `Bearer ${this.nonce}`);
    if (!isRightRequest || !isLocal || !knowsSecret) throw new CredentialRefusedError(403);

    const question = parseCredentialRequest(await readBody(request));
    await this.options.refreshAuth();
    const answer = await this.options.client.mintWrite(question.projectId);
    if (!isWriteToken(answer)) {
      const isForbidden = answer.kind === 'forbidden' || answer.kind === 'linked';
      throw new CredentialRefusedError(isForbidden ? 403 : 503);
    }
    const { token, expiresAt, pushBaseUrl } = answer;
    const now = this.options.now?.() ?? Date.now();
    const expiresSoon = expiresAt - now <= MIN_LIFETIME_MS;
    // Refuses a token with a line break. The response has one field per line, so git would read the text after the line
    // break as another field.
    if (expiresSoon || /[\r\n]/.test(token)) throw new CredentialRefusedError(503);
    // The token must not be sent to another host, whatever address the checkout's settings contain.
    const authorizedUrl = forgeRemoteUrl(pushBaseUrl, question.projectId);
    if (!sameRemote(question.url, authorizedUrl)) throw new CredentialRefusedError(403);
    return token;
  }
}
