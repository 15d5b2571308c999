import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { CloudContext } from '../area';
import { listenOnOwnPort } from '../own-port';
import { openCertificate } from './certificate';
import type { GitTokens, TokenHolder } from './git-tokens';
import type { Repositories } from './repositories';
import { createSmartHttp, readGitRequest } from './smart-http';

/** Git shows such a text to its user, and clients look for the words. */
class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

const originOf = (server: Server) => `https://127.0.0.1:${(server.address() as AddressInfo).port}`;

const noRepository = () => new Refusal(404, 'Repository not found.');

function refuse(response: ServerResponse, { status, message }: Refusal): void {
  response.writeHead(status, {
    'Content-Type': 'text/plain',
    'Cache-Control': 'no-store',
    // The rest of what the client sends is not read.
    Connection: 'close',
    ...(status === 401 && { 'WWW-Authenticate': 'Basic realm="Vostrel Git"' }),
  });
  response.end(message);
}

export interface GitListenerOptions {
  context: CloudContext;
  tokens: GitTokens;
  repositories: Repositories;
  dataFolder: string;
}

export function createGitListener({
  context,
  tokens,
  repositories,
  dataFolder,
}: GitListenerOptions) {
  const smartHttp = createSmartHttp(repositories);
  let server: Server | undefined;

  async function holderOf(request: IncomingMessage): Promise<TokenHolder> {
    const [, login = ''] = /^Basic (.+)$/i.exec(request.headers.authorization ?? '') ?? [];
    const [, token = ''] = /^[^:]*:(.*)$/s.exec(Buffer.from(login, 'base64').toString()) ?? [];
    const holder = await tokens.read(token);
    if (!holder) throw new Refusal(401, 'Sign in to Vostrel to use this repository.');
    return holder;
  }

  async function answer(
    origin: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    // Pages say where they come from, and a name that leads here by deceit is none of ours.
    if (request.headers.origin !== undefined || `https://${request.headers.host}` !== origin) {
      throw new Refusal(403, 'Only git may use this address.');
    }
    const wanted = readGitRequest(request.method ?? '', new URL(request.url ?? '', origin));
    if (!wanted) throw noRepository();
    const holder = await holderOf(request);
    if (holder.projectId !== wanted.projectId) {
      throw new Refusal(403, 'This sign-in is for another project.');
    }
    const role = context.projectRole(holder.userId, wanted.projectId);
    if (role === 'member') throw new Refusal(403, 'Only the project owner can do this.');
    if (!role || !(await repositories.exists(wanted.projectId))) throw noRepository();
    await smartHttp.serve(wanted, request, response);
  }

  async function open() {
    await repositories.open();
    const { certificate, key } = await openCertificate(repositories.folder, context.now());
    const opened = createServer({ cert: certificate, key }, (request, response) => {
      answer(originOf(opened), request, response).catch((error) => {
        if (response.headersSent) response.destroy();
        else if (error instanceof Refusal) refuse(response, error);
        else {
          console.error('[git-host] request failed', error);
          refuse(response, new Refusal(500, 'The service could not do this.'));
        }
      });
    });
    // The first push of a large project takes as long as it takes.
    opened.requestTimeout = 0;
    await listenOnOwnPort(opened, { folder: dataFolder, name: 'git-port' });
    server = opened;
    return { address: originOf(opened), certificate };
  }

  let opening: ReturnType<typeof open> | undefined;

  return {
    /** Where git finds the host. Null while another program has its port; the next question tries again. */
    async place() {
      opening ??= open();
      return opening.catch((error) => {
        opening = undefined;
        console.error('[git-host] Vostrel Git cannot be offered:', error);
        return null;
      });
    },

    async close(): Promise<void> {
      await opening?.catch(() => {});
      server?.close();
      server?.closeAllConnections();
      await smartHttp.close();
    },
  };
}
