/*
 * Assembles the git host from its parts, and offers it to the cloud service as one module. Its
 * routes hand out the address and certificate, tokens, pull requests and repository sessions,
 * while git itself talks to a separate server with its own address. Routes and git server share
 * one token issuer and one repository store, so a token issued here is known there. The git server
 * may be unavailable while the routes work, so its endpoint is requested anew whenever it is
 * needed.
 */
import { z } from 'zod';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import { readBody } from '../request-body';
import { requireParticipant } from '../request-checks';
import { type CloudContext, CloudError, type CloudServiceModule } from '../service-module';
import type { AccountStore } from '../sign-in/accounts';
import { createGitServer } from './git-listener';
import { createGitRequestHandler } from './git-requests';
import { createGitTokenIssuer } from './git-tokens';
import { createHostedRepositoryProvisioner, type HostedProjectServices } from './hosted-projects';
import { createPullRequestApi, type PullRequestServices } from './pull-requests/pull-requests';
import { createRepositoryStore, getRepositoriesFolder } from './repositories';
import {
  commandSessionBody,
  createRepositoryAccessService,
  type RepositorySessionServices,
  sessionBody,
} from './repository-session';

/**
 * Leaves out `repositories`, because the module creates that store itself from `dataFolder`.
 */
interface GitHostServices extends Omit<HostedProjectServices, 'context' | 'repositories'> {
  context: CloudContext;
  accounts: AccountStore;
  conversations: ConversationStore;
  actors: ConversationActors;
  dataFolder: string;
  onPullRequest: PullRequestServices['onPullRequest'];
  githubCredential: RepositorySessionServices['githubCredential'];
}

const tokenBody = z.object({ project_id: z.string(), scope: z.enum(['read', 'write']) });
/**
 * The object is loose so that fields not named here are kept: they differ by action and are passed
 * on to `perform`.
 */
const pullRequestBody = z.looseObject({ project_id: z.string(), action: z.string() });

/** Creates Vostrel Git, the git host of projects that have no other one. It stores their history and backups. */
export function createGitHostModule({
  dataFolder,
  ...services
}: GitHostServices): CloudServiceModule & { address(): Promise<string> } {
  const { context } = services;
  const tokens = createGitTokenIssuer(context);
  const repositories = createRepositoryStore(getRepositoriesFolder(dataFolder));
  const openRepository = createHostedRepositoryProvisioner({ ...services, repositories });

  // Uses `listener`, which is declared further down, because the parts depend on each other in a
  // circle: the server needs the request handler, that needs the pull requests, and those need
  // this address. It must therefore not be called before `listener` is assigned, or it throws a
  // ReferenceError.
  async function address(): Promise<string> {
    const gitEndpoint = await listener.getEndpoint();
    if (gitEndpoint) return gitEndpoint.address;
    throw new CloudError(
      503,
      'git_host_unavailable',
      'The git server Vostrel Git is not available. Try again in a moment.',
      true,
    );
  }
  const pullRequests = createPullRequestApi({ ...services, repositories, address });
  const requests = createGitRequestHandler({ context, tokens, repositories, pullRequests });
  const listener = createGitServer({ requests, repositories, dataFolder, now: context.now });
  const sessions = createRepositoryAccessService({
    ...services,
    repositories,
    tokens,
    address,
  });

  return {
    name: 'git-host',
    address,
    // Starts the git server without waiting for it, so the start of the module doesn't depend on
    // whether its port is free.
    start: () => void listener.getEndpoint(),
    close: listener.close,

    routes(app) {
      app.get('/forge/custody', async (c) => {
        // A missing endpoint isn't an error here, unlike in `address`: the response then has
        // `enabled: false` and null for the address and certificate.
        const endpoint = await listener.getEndpoint();
        return c.json({
          enabled: endpoint !== null,
          push_base_url: endpoint?.address ?? null,
          certificate: endpoint?.certificate ?? null,
          handoff_required: false,
        });
      });

      app.post('/forge/tokens', async (c) => {
        const caller = c.get('caller');
        const { project_id, scope } = readBody(c, tokenBody);
        // Has to come before the token is issued: if this call throws, the caller gets no token.
        await openRepository(caller.userId, project_id);
        const { token, expires_at } = await tokens.issue({
          ...caller,
          projectId: project_id,
          mayPush: scope === 'write',
        });
        return c.json({ project_id, scope, token, expires_at });
      });

      app.post('/forge/pull-requests', async (c) => {
        const { project_id, ...wanted } = readBody(c, pullRequestBody);
        const answer = await pullRequests.perform(c.get('caller'), project_id, wanted);
        // Clients get the comments as a plain list, without the object that surrounds `items`.
        // Answers to other actions are sent unchanged.
        const isPaged = wanted.action === 'comments.list';
        return c.json(isPaged ? (answer as { items: unknown[] }).items : answer);
      });

      app.post('/agents/sidecar/runtimes/repository-session', async (c) => {
        const proof = c.req.header('X-Vostrel-Runtime-Token') ?? '';
        return c.json(await sessions.forDesktop(c.get('caller'), proof, readBody(c, sessionBody)));
      });

      app.post('/agents/sidecar/conversation-actors/:id/repository-session', async (c) => {
        // The participant check comes before the body is read, and the ID used below is the one it
        // returns.
        const { id } = requireParticipant(context, c);
        const proof = c.req.header('X-Vostrel-Runtime-Token') ?? '';
        const body = readBody(c, commandSessionBody);
        return c.json(await sessions.forCommand(c.get('caller'), id, proof, body));
      });
    },
  };
}
