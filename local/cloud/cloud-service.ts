import { createServer } from 'node:http';
import type { AddressInfo, Server } from 'node:net';
import { getRequestListener } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { MAX_ATTACHMENT_BYTES } from '../../base/common/attachment-limit';
import { isSameSecret } from '../../base/node/same-secret';
import { createRunningApplicationTracker } from './application-leases';
import { deriveSecretFromKeyFile, openServiceStorage } from './data-folder';
import { createErrorResponse } from './error-response';
import type { GitHubAppSettings } from './github/github-app';
import { createFaultInjector } from './injected-faults';
import { delayWritesWhileLocked } from './locked-database';
import { readWholeBodyBeforeRoutes } from './request-body';
import {
  allowPageOrigins,
  isForbiddenRequestSource,
  limitBodySize,
  RELEASE_ORIGIN,
  readRequestSource,
  refuseForeignOrigins,
  requireAccessToken,
} from './request-checks';
import { createRequestTracker } from './running-requests';
import { type CloudEnvironment, CloudError } from './service-module';
import { createServiceModules } from './service-modules';
import { listenOnStoredPort } from './stored-port';
import { handleWebsockets } from './websockets';

export type RunMode = 'production' | 'development' | 'test';

export interface CloudServiceOptions {
  dataFolder: string;
  runMode: RunMode;
  /**
   * The port on which the service listens. It is stored for later starts. By default, the service uses the stored port,
   * or a free one at the first start.
   */
  port?: number;
  /** File descriptors of sockets that already listen on the port. */
  inherited?: number[];
  /** The origin of the development server's pages. It is ignored in production. */
  developmentOrigin?: string;
  /**
   * The folder in which the service stores the logs that users send to it. Without this folder, the service accepts no
   * logs.
   */
  diagnosticsFolder?: string;
  /** The user's own GitHub App. */
  githubApp?: GitHubAppSettings | null;
  /**
   * A hash that identifies this build of the service. A service with a different build replaces the running one, unless
   * an application is still using the running one.
   */
  build?: string;
  /** Whether tests can inject faults. Only the run mode "test" allows this. */
  faults?: boolean;
  /** Called whenever an application starts to use the service. */
  onUsed?: () => void;
  /** Called a minute after the last application has stopped using the service. */
  onUnused?: () => void;
  /** Called when the same user starts a newer service, which will replace this one. */
  onReplaced?: () => void;
}

const JSON_BYTES = 4 * 1024 * 1024;
// How long clients may keep an idle connection open. The service closes idle connections much later, so that no client
// sends a request on a connection that is just being closed.
const IDLE_SECONDS = 5;
const KEPT_OPEN_MS = 60_000;
const FILE_PATHS = /^\/(attachment-uploads\/|chat\/document-previews\/|audio\/)/;

export async function startCloudService(options: CloudServiceOptions) {
  if (options.faults && options.runMode !== 'test') {
    throw new Error('The option --faults requires --mode test.');
  }
  const data = await openServiceStorage(options.dataFolder);
  const faults = createFaultInjector(Date.now);
  const leases = createRunningApplicationTracker(options.onUnused, options.onUsed);
  const { developmentOrigin } = options;
  const browserOrigins =
    options.runMode !== 'production' && developmentOrigin ? [developmentOrigin] : [];
  const pageOrigins = [RELEASE_ORIGIN, ...browserOrigins];
  let port = 0;

  const { context, modules, sites } = createServiceModules({
    data,
    dataFolder: options.dataFolder,
    address: () => `http://127.0.0.1:${port}`,
    browserOrigins,
    developmentLogin: options.runMode !== 'production',
    openInvitation: leases.openInvitation,
    diagnosticsFolder: options.diagnosticsFolder ?? null,
    githubApp: options.githubApp ?? null,
    holdService: leases.take,
    tokensExpiredBefore: faults.tokensExpiredBefore,
    skipsFrame: faults.skipsFrame,
  });

  const app = new Hono<CloudEnvironment>();
  const allowed = () => ({ port, pageOrigins });
  app.onError(createErrorResponse);
  app.notFound((c) => createErrorResponse(new CloudError(404, 'not_found', 'Not found.'), c));
  app.use(refuseForeignOrigins(allowed));
  app.use(allowPageOrigins(pageOrigins));
  app.use(limitBodySize((path) => (FILE_PATHS.test(path) ? MAX_ATTACHMENT_BYTES : JSON_BYTES)));
  app.use(readWholeBodyBeforeRoutes);
  if (options.faults) {
    app.use(faults.applyFaults);
    faults.routes(app, context.publish);
  }
  app.get('/health', (c) =>
    c.json({
      service: 'vostrel-cloud',
      status: 'ok',
      run_mode: options.runMode,
      build: options.build,
      github_app: options.githubApp?.clientId,
    }),
  );
  const endForReplacement = async (c: Context<CloudEnvironment>) => {
    const proof = await deriveSecretFromKeyFile(options.dataFolder);
    if (!proof || !isSameSecret(c.req.header('X-Vostrel-Owner') ?? '', proof)) {
      throw new CloudError(403, 'forbidden', 'Only the user who started this service can stop it.');
    }
    // Waits a moment, so that the response is sent before the service ends.
    setTimeout(() => options.onReplaced?.(), 50);
    return c.json({});
  };
  app.post('/make-way', endForReplacement);
  app.post('/make-way/unless-used', (c) => {
    if (!leases.areHeld()) return endForReplacement(c);
    throw new CloudError(
      409,
      'in_use',
      'The service was not stopped, because an application is using it.',
    );
  });
  leases.routes(app);
  // Tracks the requests to all routes below, because these use the database.
  const requests = createRequestTracker();
  app.use(requests.trackRequest);
  app.use(delayWritesWhileLocked(data.database));
  for (const module of modules) module.openRoutes?.(app);
  app.use(requireAccessToken(context));
  for (const module of modules) module.routes?.(app);

  const listener = getRequestListener(app.fetch, { overrideGlobalObjects: false });
  const server = createServer({ keepAliveTimeout: KEPT_OPEN_MS }, (request, response) => {
    response.setHeader('Keep-Alive', `timeout=${IDLE_SECONDS}`);
    if (sites.answer(request, response)) return;
    // Prevents browsers from storing the user's data on the disk, where it would remain after signing out.
    response.setHeader('Cache-Control', 'no-store');
    // Sends an empty reason phrase instead of “Not Found”, because some clients would display it as an error message.
    const writeHead = response.writeHead.bind(response) as (
      status: number,
      reason: string,
      headers?: unknown,
    ) => typeof response;
    response.writeHead = ((status: number, headers?: unknown) =>
      writeHead(status, '', headers)) as typeof response.writeHead;
    void listener(request, response);
  });
  handleWebsockets(server, modules, {
    isRefused: (request) => isForbiddenRequestSource(readRequestSource(request), allowed()),
    handleAppRequest: sites.upgrade,
  });

  async function closeAll() {
    leases.close();
    requests.refuseNewRequests();
    const closed = new Promise<void>((resolve) => server.close(() => resolve()));
    for (const module of modules.toReversed()) await module.close?.();
    server.closeAllConnections();
    await closed;
    await requests.waitForRunningRequests();
    data.close();
  }

  let closing: Promise<void> | undefined;
  /** Closes the service. Further calls wait for the first one. */
  function close(): Promise<void> {
    closing ??= closeAll();
    return closing;
  }

  let listening: Server[];
  try {
    server.once('listening', () => {
      port = (server.address() as AddressInfo).port;
    });
    listening = await listenOnStoredPort(server, {
      folder: options.dataFolder,
      preferredPort: options.port,
      inheritedSocketDescriptors: options.inherited,
      listensOnIpv4AndIpv6: true,
    });
    for (const module of modules) module.start?.();
  } catch (error) {
    // Also closes the modules, because their timers would use the closed database.
    await close();
    throw error;
  }
  return { address: context.address(), listening, close };
}

export type CloudService = Awaited<ReturnType<typeof startCloudService>>;
