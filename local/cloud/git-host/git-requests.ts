import type { IncomingMessage, ServerResponse } from 'node:http';
import { type CloudContext, CloudError } from '../service-module';
import { describeErrorResponse } from '../error-response';
import type { GitTokens, GitTokenHolder } from './git-tokens';
import { parsePullRequestPath, readPullRequestAction } from './pull-requests/pull-request-endpoint';
import type { PullRequests } from './pull-requests/pull-requests';
import type { RepositoryStore } from './repositories';
import { createGitHttpHandler, parseGitRequest } from './smart-http';

// Clients look for these words.
const noRepository = () => new CloudError(404, 'not_found', 'Repository not found.');

/** Git shows a plain text to its user; all others read JSON. */
function refuse(request: IncomingMessage, response: ServerResponse, error: unknown): void {
  const { status, body } = describeErrorResponse(error);
  const isPlain = !parsePullRequestPath(request.url ?? '');
  response.writeHead(status, {
    'Content-Type': isPlain ? 'text/plain' : 'application/json',
    'Cache-Control': 'no-store',
    // What else the client sends is not read.
    ...(request.method === 'POST' && { Connection: 'close' }),
    ...(status === 401 && { 'WWW-Authenticate': 'Basic realm="Vostrel Git"' }),
  });
  response.end(isPlain ? body.detail.message : JSON.stringify(body));
}

interface GitRequestServices {
  context: CloudContext;
  tokens: GitTokens;
  repositories: RepositoryStore;
  pullRequests: PullRequests;
}

/** Answers git, and whoever asks for a repository's pull requests with a git token. */
export function createGitRequestHandler({
  context,
  tokens,
  repositories,
  pullRequests,
}: GitRequestServices) {
  const smartHttp = createGitHttpHandler(repositories);

  async function holderOf(
    request: IncomingMessage,
    projectId: string,
    onlyReads = false,
  ): Promise<GitTokenHolder> {
    const [, login = ''] = /^Basic (.+)$/i.exec(request.headers.authorization ?? '') ?? [];
    const [, token = ''] = /^[^:]*:(.*)$/s.exec(Buffer.from(login, 'base64').toString()) ?? [];
    const holder = await tokens.read(token);
    if (!holder) {
      throw new CloudError(401, 'not_signed_in', 'Sign in to Vostrel to use this repository.');
    }
    if (holder.projectId !== projectId) {
      throw new CloudError(403, 'other_project', 'This sign-in is for another project.');
    }
    if (!onlyReads && !holder.mayPush) {
      throw new CloudError(403, 'read_only', 'This sign-in can only read.');
    }
    return holder;
  }

  async function serve(
    origin: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    // Pages say where they come from, and a name that leads here by deceit is none of ours.
    if (request.headers.origin !== undefined || `https://${request.headers.host}` !== origin) {
      throw new CloudError(403, 'origin_refused', 'Only git may use this address.');
    }
    const { method = '', url = '' } = request;
    const proposing = method === 'POST' ? parsePullRequestPath(url) : null;
    if (proposing) {
      const holder = await holderOf(request, proposing);
      const answer = await pullRequests.perform(
        holder,
        proposing,
        await readPullRequestAction(request),
      );
      response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(answer));
      return;
    }

    const wanted = parseGitRequest(method, url);
    if (!wanted) throw noRepository();
    const { projectId, service, isAdvertisement } = wanted;
    const { userId } = await holderOf(request, projectId, service === 'git-upload-pack');
    const role = context.projectRole(userId, projectId);
    // The repository has files of his that no commit of the project has.
    if (role === 'member') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (!role || !(await repositories.exists(projectId))) throw noRepository();
    const isPush = service === 'git-receive-pack' && !isAdvertisement;
    if (isPush) await pullRequests.followOpen(projectId);
    await smartHttp.serve(wanted, request, response);
    if (isPush) await pullRequests.followOpen(projectId);
  }

  return {
    async answer(
      origin: string,
      request: IncomingMessage,
      response: ServerResponse,
    ): Promise<void> {
      try {
        await serve(origin, request, response);
      } catch (error) {
        // A client that has gone is told nothing.
        if (response.headersSent) response.destroy();
        else refuse(request, response, error);
      }
    },
    close: smartHttp.close,
  };
}

export type GitRequestHandler = ReturnType<typeof createGitRequestHandler>;
