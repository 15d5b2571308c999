import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, join } from 'node:path';
import type { Duplex } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { findFreePort } from '../../../base/node/free-port';
import { pathExists } from '../../../base/node/path-exists';
import { findAppToPublish } from '../../../base/node/project/find-app';
import { getEnvironmentForProjectScripts } from '../../../base/node/project/project-commands';
import { getProjectFiles, type ProjectFiles } from '../../../base/node/project/project-files';
import { explainHowToPublish } from '../../../base/node/project/publishing-instructions';
import { isProgramOnPortTrusted } from '../program-owner';
import { getBuiltFiles, getBuiltProjectFiles } from './built-files';
import { DATA_FOLDER_VARIABLE } from './declared-variables';
import { FailedStartDetector } from './failed-start-detector';
import { createVisitorAccessRules } from './private-files';
import { getPortsOfProcessTree } from './process-tree-ports';
import { assertPublishedAppDoesNotRunNextDev } from './refuse-next-dev';
import { forwardRequest, forwardUpgradeRequest, LOOPBACK_ADDRESS } from './request-forwarding';
import { createResponseLeakCheck } from './response-checks';
import { respondWithFile } from './static-pages';
import type { OnOutput, StartCommand } from './version-commands';

/** A published version that responds to requests. */
export interface Site {
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>;
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void>;
  /** Whether the version consists only of static pages, for which no program runs. */
  isStatic?: true;
  /** Returns the ports on which the app listens, except the one that Vostrel assigned to it. */
  otherPorts(): Promise<number[]>;
  /** Resolves when the app has ended for any reason. Never resolves for static pages. */
  ended: Promise<unknown>;
  end(): Promise<void>;
}

interface VersionStartOptions {
  folder: string;
  variables: Record<string, string>;
  startCommand: StartCommand;
  signal: AbortSignal;
  onOutput: OnOutput;
  lostAfterMs?: number;
  /**
   * Whether this version has been live before and is only started again. If so, some checks for new versions are
   * skipped, so that the app stays online.
   */
  wasLive?: true;
}

/** The time limit for an app's first response. It is long, because the app may install packages first. */
const START_MS = 10 * 60_000;
const PATIENCE_MS = 60_000;
const CHECK_INTERVAL_MS = 50;

async function startApp(
  script: string,
  built: ProjectFiles,
  options: VersionStartOptions,
): Promise<Site> {
  const { folder, startCommand, signal, onOutput, lostAfterMs = PATIENCE_MS } = options;
  const port = await findFreePort();
  let start: FailedStartDetector | null = null;
  onOutput(`$ ${script}\n`);
  const app = startCommand({
    script,
    folder,
    onOutput(text, stream) {
      onOutput(text, stream);
      start?.readOutput(text);
    },
    env: {
      ...options.variables,
      ...getEnvironmentForProjectScripts(folder),
      NODE_ENV: 'production',
      HOST: LOOPBACK_ADDRESS,
      PORT: String(port),
    },
  });
  let hasEnded = false;
  void app.ended.then(() => {
    hasEnded = true;
  });
  start = new FailedStartDetector({ pid: app.pid, port, patienceMs: lostAfterMs });
  const deadline = performance.now() + START_MS;
  try {
    for (;;) {
      const isOwn = await isProgramOnPortTrusted(port, { pid: app.pid, signal });
      if (isOwn) break;
      if (isOwn === false) {
        throw new Error(
          'Another user of this computer is using the app’s port. Publish again to use another port.',
        );
      }
      if (hasEnded) throw new Error(start.endDescription);
      if (performance.now() > deadline) {
        throw new Error(
          'The app did not respond. Its "start" script must listen on the port in the environment variable PORT.',
        );
      }
      const loss = await start.reason();
      if (loss) throw new Error(loss);
      await wait(CHECK_INTERVAL_MS, undefined, { signal });
    }
    if (!options.wasLive) await assertPublishedAppDoesNotRunNextDev(app.pid);
  } catch (error) {
    await app.end();
    throw error;
  }
  const dataFolder = options.variables[DATA_FOLDER_VARIABLE];
  const privateFiles = createVisitorAccessRules(folder, built.has, script, dataFolder);
  return {
    otherPorts: async () =>
      (await getPortsOfProcessTree(app.pid)).filter((other) => other !== port),
    ended: app.ended,
    end: app.end,
    async answer(request, response) {
      const check = await createResponseLeakCheck(request.url ?? '/', privateFiles);
      void privateFiles.recordUploads(request);
      await forwardRequest({ port, pid: app.pid }, request, response, check);
    },
    upgrade: (request, socket, head) =>
      forwardUpgradeRequest({ port, pid: app.pid }, request, socket, head),
  };
}

/**
 * Returns whether the folder contains a production build that Next.js created. `next dev` may have deleted the build.
 */
async function hasNextBuild(folder: string): Promise<boolean> {
  const recordedPaths = [...(await getBuiltFiles(folder)).keys()];
  for (const path of recordedPaths) {
    if (basename(path) === 'BUILD_ID' && (await pathExists(join(folder, path)))) return true;
  }
  return false;
}

/** Starts the server of a built version, or serves its static pages. */
export async function startAppVersion(options: VersionStartOptions): Promise<Site> {
  const files = getProjectFiles(options.folder);
  const built = await getBuiltProjectFiles(options.folder);
  // Earlier releases of Vostrel also published the web pages of projects that contain a server. If this version was
  // live before, its pages stay online.
  const pagesOfLiveVersion =
    options.wasLive && (await files.has('index.html')) ? { pages: '' } : null;
  // A live version without a build was started with `next dev`, so it is started in the same way again.
  const keepNextDevCommand = options.wasLive && !(await hasNextBuild(options.folder));
  const app = (await findAppToPublish(files, built, { keepNextDevCommand })) ?? pagesOfLiveVersion;
  if (!app) throw new Error(await explainHowToPublish(files));
  if ('script' in app) return startApp(app.script, built, options);
  const pages = join(options.folder, app.pages);
  const isBuilt = (path: string) => built.has(join(app.pages, path));
  const privateFiles = createVisitorAccessRules(pages, isBuilt);
  return {
    isStatic: true,
    answer: (request, response) => respondWithFile(pages, privateFiles, request, response),
    async upgrade(_request, socket) {
      socket.destroy();
    },
    otherPorts: async () => [],
    ended: new Promise(() => {}),
    async end() {},
  };
}
