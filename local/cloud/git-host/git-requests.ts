import type { IncomingMessage, ServerResponse } from 'node:http';
import { getErrorStatusAndBody } from '../error-response';
import { type CloudContext, CloudError } from '../service-module';
import type { GitTokenHolder, GitTokenIssuer } from './git-tokens';
import {
  getProjectIdFromPullRequestPath,
  readPullRequestAction,
} from './pull-requests/pull-request-endpoint';
import type { PullRequests } from './pull-requests/pull-requests';
import type { RepositoryStore } from './repositories';
import { createGitHttpHandler, parseGitRequest } from './smart-http';

// Clients recognize a missing repository by this text.
const noRepository = () => new CloudError(404, 'not_found', 'Repository not found.');

/** Responds with an error: as plain text for git, which shows it to the user, and as JSON for other clients. */
function refuse(request: IncomingMessage, response: ServerResponse, error: unknown): void {
  const { status, body } = getErrorStatusAndBody(error);
  const isPlain = !getProjectIdFromPullRequestPath(request.url ?? '');
  response.writeHead(status, {
    'Content-Type': isPlain ? 'text/plain' : 'application/json',
    'Cache-Control': 'no-store',
    // Closes the connection after this early response, because the rest of the request body won't be read.
    ...(request.method === 'POST' && { Connection: 'close' }),
    ...(status === 401 && { 'WWW-Authenticate': 'Basic realm="Vostrel Git"' }),
  });
  response.end(isPlain ? body.detail.message : JSON.stringify(body));
}

interface GitRequestServices {
  context: CloudContext;
  tokens: GitTokenIssuer;
  repositories: RepositoryStore;
  pullRequests: PullRequests;
}

/** Handles requests from git. Also handles requests about pull requests if they are authenticated with a git token. */
export function createGitRequestHandler({
  context,
  tokens,
  repositories,
  pullRequests,
}: GitRequestServices) {
  const smartHttp = createGitHttpHandler(repositories);
  const running = new Set<Promise<void>>();

  async function authorize(
    request: IncomingMessage,
    projectId: string,
    isReadOnly = false,
  ): Promise<GitTokenHolder> {
    const encodedLogin = /^Basic (.+)$/i.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const login = Buffer.from(encodedLogin, 'base64').toString();
    // Git sends the token as the password. The user name doesn't matter.
    const token = /^[^:]*:(.*)$/s.exec(login)?.[1] ?? '';
    const holder = await tokens.read(token);
    if (!holder) {
      throw new CloudError(401, 'not_signed_in', 'Sign in to Vostrel to use this repository.');
    }
    if (holder.projectId !== projectId) {
      throw new CloudError(403, 'other_project', 'These credentials are for another project.');
    }
    if (!isReadOnly && !holder.mayPush) {
      throw new CloudError(403, 'read_only', 'These credentials allow fetching, but not pushing.');
    }
    return holder;
  }

  async function serve(
    origin: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    // Refuses requests from web pages. Also refuses requests with another host name, which prevents DNS rebinding
    // attacks.
    if (request.headers.origin !== undefined || `https://${request.headers.host}` !== origin) {
      throw new CloudError(
        403,
        'origin_refused',
        'This address is for git commands. Web pages can’t use it.',
      );
    }
    const { method = '', url = '' } = request;
    const pullRequestProjectId = method === 'POST' ? getProjectIdFromPullRequestPath(url) : null;
    if (pullRequestProjectId) {
      const holder = await authorize(request, pullRequestProjectId);
      const answer = await pullRequests.perform(
        holder,
        pullRequestProjectId,
        await readPullRequestAction(request),
      );
      response.writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(answer));
      return;
    }

    const gitRequest = parseGitRequest(method, url);
    if (!gitRequest) throw noRepository();
    const { projectId, service, isAdvertisement } = gitRequest;
    const { userId } = await authorize(request, projectId, service === 'git-upload-pack');
    const role = context.projectRole(userId, projectId);
    // Members can't fetch the repository, because it also contains backups of the owner's uncommitted files.
    if (role === 'member') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (!role || !(await repositories.exists(projectId))) throw noRepository();
    const isPush = service === 'git-receive-pack' && !isAdvertisement;
    if (isPush) await pullRequests.updateOpenPullRequests(projectId);
    await smartHttp.serve(gitRequest, request, response);
    if (isPush) await pullRequests.updateOpenPullRequests(projectId);
  }

  return {
    async answer(
      origin: string,
      request: IncomingMessage,
      response: ServerResponse,
    ): Promise<void> {
      const serving = serve(origin, request, response);
      running.add(serving);
      try {
        await serving;
      } catch (error) {
        // After the response has begun, an error can only close the connection.
        if (response.headersSent) response.destroy();
        else refuse(request, response, error);
      } finally {
        running.delete(serving);
      }
    },
    /** Waits for the running requests, because they use the database until the end. */
    async close(): Promise<void> {
      await smartHttp.close();
      await Promise.allSettled(running);
    },
  };
}

export type GitRequestHandler = ReturnType<typeof createGitRequestHandler>;
