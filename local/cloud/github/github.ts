import { z } from 'zod';
import type { ConversationActors } from '../conversation-actor';
import type { ProjectStore } from '../projects/project-store';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import {
  type Caller,
  type CloudContext,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import { createExpiringStore } from '../sign-in/expiring-store';
import type { GitHubAppSettings } from './github-app';
import { createGitHubClient, type GitHubTokens } from './github-client';
import {
  createGitHubConnectionManager,
  createGitHubConnectionRequiredError,
} from './github-connections';
import {
  createRepositoryCredentialProvider,
  credentialBody,
  type GetRepositoryCredential,
} from './repository-credential';

interface GitHubServices {
  context: CloudContext;
  projects: Pick<ProjectStore, 'project'>;
  actors: Pick<ConversationActors, 'speaksForRuntime'>;
}

/** A sign-in that is waiting for the user to enter a code on GitHub's page. */
interface DeviceFlow {
  userId: string;
  deviceCode: string;
  /**
   * The revision of the account's GitHub connection when the sign-in began. If the connection has another revision now,
   * the sign-in is outdated.
   */
  revision: string | null;
  /**
   * The tokens that GitHub has returned. They are kept until their user is known, because GitHub returns them only
   * once.
   */
  tokens?: GitHubTokens;
}

/** The maximum validity of a code that the desktop application accepts. GitHub's codes are valid for longer. */
const LONGEST_FLOW_SECONDS = 600;

const flowBody = z.object({ flow_id: z.string() });
const migrationBody = z.object({
  access_token: z.string().min(1),
  refresh_token: optional(z.string().min(1)),
  expected_revision: optional(z.string()),
});

const NOT_CONFIGURED = { configured: false, connected: false, state: 'disconnected' };

/**
 * Always reports that the GitHub App is installed. Otherwise, the desktop would wait for its installation, although
 * publishing works without the app.
 */
const PREFLIGHT = { enabled: true, installed: true };

/** Connects accounts with GitHub through the user's own GitHub App. */
export function createGitHubModule(
  services: GitHubServices,
  app: GitHubAppSettings | null,
): { module: CloudServiceModule; getRepositoryCredential: GetRepositoryCredential } {
  const { context, projects } = services;
  const connection = app && connectApp(context, projects, app);
  return {
    module: {
      name: 'github',
      routes(routes) {
        routes.post('/github/installations/preflight', (c) => c.json(PREFLIGHT));
        if (connection) connectionRoutes(services, connection, routes);
        else routes.get('/github/connection', (c) => c.json(NOT_CONFIGURED));
      },
    },
    async getRepositoryCredential(caller, request) {
      if (!connection) throw createGitHubConnectionRequiredError();
      return connection.credentialFor(caller, request);
    },
  };
}

function connectApp(
  context: CloudContext,
  projects: GitHubServices['projects'],
  app: GitHubAppSettings,
) {
  const github = createGitHubClient(app, context.now);
  const connections = createGitHubConnectionManager(context, app, github);
  const credentialFor = createRepositoryCredentialProvider(context, projects, connections, github);
  return { app, github, connections, credentialFor };
}

function connectionRoutes(
  { context, actors }: GitHubServices,
  { app, github, connections, credentialFor }: ReturnType<typeof connectApp>,
  routes: Parameters<NonNullable<CloudServiceModule['routes']>>[0],
): void {
  const flows = createExpiringStore<DeviceFlow>(LONGEST_FLOW_SECONDS * 1000, context.now);

  const flowOf = (id: string, { userId }: Caller) => {
    const flow = flows.read(id);
    return flow?.userId === userId ? flow : null;
  };
  const requireRuntime = ({ userId }: Caller, proof = '') => {
    if (actors.speaksForRuntime(userId, proof)) return;
    throw new CloudError(
      403,
      'AUTHENTICATION_REQUIRED',
      'The program that runs your agents is not connected to the cloud service. Try again in a moment.',
    );
  };

  routes.get('/github/connection', (c) => c.json(connections.status(c.get('caller').userId)));

  routes.delete('/github/connection', (c) => {
    connections.disconnect(c.get('caller').userId);
    return c.json({ connected: false });
  });

  routes.post('/github/connection/device/start', async (c) => {
    const { userId } = c.get('caller');
    const revision = connections.revision(userId);
    const { device_code, user_code, expires_in, interval } = await github.startDevice();
    return c.json({
      flow_id: flows.add({ userId, deviceCode: device_code, revision }),
      user_code,
      verification_uri: `https://${app.host}/login/device`,
      expires_in: Math.min(expires_in, LONGEST_FLOW_SECONDS),
      interval,
    });
  });

  routes.post('/github/connection/device/poll', async (c) => {
    const caller = c.get('caller');
    const { flow_id } = readBody(c, flowBody);
    const flow = flowOf(flow_id, caller);
    if (!flow) return c.json({ pending: false, connected: false });
    // Returns whether the sign-in is still wanted. The user may have canceled it or disconnected in the meantime.
    const isCurrent = () =>
      flowOf(flow_id, caller) === flow && connections.revision(caller.userId) === flow.revision;
    try {
      if (!flow.tokens) {
        const answer = await github.askDevice(flow.deviceCode);
        if (answer.kind === 'pending') {
          return c.json({ pending: true, retry_after: answer.secondsToWait });
        }
        if (answer.kind === 'approved') flow.tokens = answer.tokens;
      }
      const connected =
        flow.tokens !== undefined &&
        (await connections.connect(caller.userId, flow.tokens, isCurrent));
      flows.take(flow_id);
      return c.json({ pending: false, connected });
    } catch (error) {
      if (error instanceof CloudError && error.retryable) return c.json({ pending: true });
      throw error;
    }
  });

  routes.post('/github/connection/device/cancel', (c) => {
    const { flow_id } = readBody(c, flowBody);
    if (flowOf(flow_id, c.get('caller'))) flows.take(flow_id);
    return c.json({});
  });

  routes.post('/agents/sidecar/runtimes/repository-credential', async (c) => {
    const caller = c.get('caller');
    requireRuntime(caller, c.req.header('X-Vostrel-Runtime-Token'));
    return c.json(await credentialFor(caller, readBody(c, credentialBody)));
  });

  /** Imports tokens that an earlier version has stored on the user's computer. */
  routes.post('/agents/sidecar/runtimes/github-connection-migration', async (c) => {
    const caller = c.get('caller');
    const { userId } = caller;
    requireRuntime(caller, c.req.header('X-Vostrel-Runtime-Token'));
    const { access_token, refresh_token, expected_revision } = readBody(c, migrationBody);
    const isCurrent = () => connections.revision(userId) === expected_revision;
    if (!isCurrent()) throw createGitHubConnectionRequiredError();
    // Renews the imported tokens immediately, because their expiry time is unknown.
    const tokens = refresh_token
      ? await github.renew(refresh_token)
      : { accessToken: access_token, expiresAt: null };
    if (!tokens || !(await connections.connect(userId, tokens, isCurrent)))
      throw createGitHubConnectionRequiredError();
    return c.json(connections.status(userId));
  });
}
