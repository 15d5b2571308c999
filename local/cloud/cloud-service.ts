import { createServer } from 'node:http';
import type { AddressInfo, Server } from 'node:net';
import { getRequestListener } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { MAX_ATTACHMENT_BYTES } from '../../base/common/attachment-limit';
import { isSameSecret } from '../../base/node/same-secret';
import { createRunningApplicationTracker } from './application-leases';
import { type CloudEnvironment, CloudError } from './service-module';
import {
  allowPageOrigins,
  isForbiddenRequestSource,
  limitBodySize,
  RELEASE_ORIGIN,
  refuseForeignOrigins,
  requireAccessToken,
  readRequestSource,
} from './request-checks';
import { openDataFolder, createOwnerProof } from './data-folder';
import { createErrorResponse } from './error-response';
import { createInjectedFaults } from './injected-faults';
import type { GitHubApp } from './github/github-app';
import { delayWritesWhileLocked } from './locked-database';
import { listenOnStoredPort } from './stored-port';
import { receiveBody } from './request-body';
import { createServiceModules } from './service-modules';
import { handleWebsockets } from './websockets';

export type RunMode = 'production' | 'development' | 'test';

export interface CloudServiceOptions {
  dataFolder: string;
  runMode: RunMode;
  /** The port to use from now on; without it the folder's own, which is picked at the first start. */
  port?: number;
  /** Sockets that listen on that port already. */
  inherited?: number[];
  /** The origin of the development server's pages; heard in development and test runs only. */
  developmentOrigin?: string;
  /** Where logs that users share are kept; without it none are taken. */
  diagnosticsFolder?: string;
  /** The user's own GitHub App. */
  githubApp?: GitHubApp | null;
  /** Tells one build of the service from another. */
  build?: string;
  /** Lets tests ask for faults; refused outside the test run mode. */
  faults?: boolean;
  /** Called whenever an application begins to use it. */
  onUsed?: () => void;
  /** Called a minute after the last application has gone. */
  onUnused?: () => void;
  /** Called when another start of this user's wants to take the place of this one. */
  onReplaced?: () => void;
}

const JSON_BYTES = 4 * 1024 * 1024;
// Clients are told to drop idle connections long before the service does, so that none of them sends
// a request on one that is just being closed.
const IDLE_SECONDS = 5;
const KEPT_OPEN_MS = 60_000;
const FILE_PATHS = /^\/(attachment-uploads\/|chat\/document-previews\/|audio\/)/;

export async function startCloudService(options: CloudServiceOptions) {
  if (options.faults && options.runMode !== 'test') {
    throw new Error('Faults can be asked for in the test run mode only.');
  }
  const data = await openDataFolder(options.dataFolder);
  const faults = createInjectedFaults(Date.now);
  const leases = createRunningApplicationTracker(options.onUnused, options.onUsed);
  const { developmentOrigin } = options;
  const browserOrigins =
    options.runMode !== 'production' && developmentOrigin ? [developmentOrigin] : [];
  const pageOrigins = [RELEASE_ORIGIN, ...browserOrigins];
  let port = 0;

  const { context, areas, sites } = createServiceModules({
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
  app.use(receiveBody);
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
  const makeWay = async (c: Context<CloudEnvironment>) => {
    const proof = await createOwnerProof(options.dataFolder);
    if (!proof || !isSameSecret(c.req.header('X-Vostrel-Owner') ?? '', proof)) {
      throw new CloudError(403, 'forbidden', 'Only the user who runs this service can end it.');
    }
    // Once the answer is out.
    setTimeout(() => options.onReplaced?.(), 50);
    return c.json({});
  };
  app.post('/make-way', makeWay);
  app.post('/make-way/unless-used', (c) => {
    if (!leases.areHeld()) return makeWay(c);
    throw new CloudError(409, 'in_use', 'An application uses this service.');
  });
  leases.routes(app);
  app.use(delayWritesWhileLocked(data.database));
  for (const area of areas) area.openRoutes?.(app);
  app.use(requireAccessToken(context));
  for (const area of areas) area.routes?.(app);

  const listener = getRequestListener(app.fetch, { overrideGlobalObjects: false });
  const server = createServer({ keepAliveTimeout: KEPT_OPEN_MS }, (request, response) => {
    response.setHeader('Keep-Alive', `timeout=${IDLE_SECONDS}`);
    if (sites.answer(request, response)) return;
    // Browsers would keep what people write on the disk, beyond the account's sign-out.
    response.setHeader('Cache-Control', 'no-store');
    // Clients show the reason phrase where an answer has no text of its own; ours always means that.
    const writeHead = response.writeHead.bind(response) as (
      status: number,
      reason: string,
      headers?: unknown,
    ) => typeof response;
    response.writeHead = ((status: number, headers?: unknown) =>
      writeHead(status, '', headers)) as typeof response.writeHead;
    void listener(request, response);
  });
  handleWebsockets(server, areas, {
    isRefused: (request) => isForbiddenRequestSource(readRequestSource(request), allowed()),
    takeFirst: sites.upgrade,
  });

  async function close() {
    leases.close();
    const closed = new Promise<void>((resolve) => server.close(() => resolve()));
    for (const area of areas.toReversed()) await area.close?.();
    server.closeAllConnections();
    await closed;
    data.close();
  }

  let listening: Server[];
  try {
    server.once('listening', () => {
      port = (server.address() as AddressInfo).port;
    });
    listening = await listenOnStoredPort(server, {
      folder: options.dataFolder,
      wanted: options.port,
      inherited: options.inherited,
      hasName: true,
    });
    for (const area of areas) area.start?.();
  } catch (error) {
    leases.close();
    data.close();
    throw error;
  }
  return { address: context.address(), listening, close };
}

export type CloudService = Awaited<ReturnType<typeof startCloudService>>;
