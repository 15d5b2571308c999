import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, join } from 'node:path';
import type { Duplex } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { findFreePort } from '../../../base/node/free-port';
import { pathExists } from '../../../base/node/path-exists';
import { findApp } from '../../../base/node/project/find-app';
import { getProgramEnvironment } from '../../../base/node/project/project-commands';
import { getProjectFiles, type ProjectFiles } from '../../../base/node/project/project-files';
import { explainHowToPublish } from '../../../base/node/project/publishing-instructions';
import { isOwnProgram } from '../is-own-program';
import { portsOf } from './app-ports';
import { builtPart, readBuiltFiles } from './built-files';
import { forwardRequest, forwardUpgrade, HERE } from './forward';
import { LostStart } from './lost-start';
import { answerWithFile } from './page-files';
import { createPrivateFiles } from './private-files';
import { refuseNextDev } from './refuse-next-dev';
import type { OnOutput, StartCommand } from './version-commands';
import { createAnswerChecks } from './withheld-answers';

/** One version that answers requests. */
export interface Site {
  answer(request: IncomingMessage, response: ServerResponse): Promise<void>;
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void>;
  /** Nothing but the files of the version answer. */
  isMerePages?: true;
  /** On which the app listens besides. */
  otherPorts(): Promise<number[]>;
  /** Once the app has ended, by itself or not; never for files alone. */
  ended: Promise<unknown>;
  end(): Promise<void>;
}

interface SiteStart {
  folder: string;
  variables: Record<string, string>;
  startCommand: StartCommand;
  signal: AbortSignal;
  onOutput: OnOutput;
  lostAfterMs?: number;
  /** Its pages are shown, whatever would be asked of a new one. */
  wasLive?: true;
}

/** An app may install packages of its own before it answers for the first time. */
const START_MS = 10 * 60_000;
const LOST_AFTER_MS = 60_000;
const LOOK_EVERY_MS = 50;

async function startApp(script: string, built: ProjectFiles, options: SiteStart): Promise<Site> {
  const { folder, startCommand, signal, onOutput, lostAfterMs = LOST_AFTER_MS } = options;
  const port = await findFreePort();
  let start: LostStart | null = null;
  onOutput(`$ ${script}\n`);
  const app = startCommand({
    script,
    folder,
    onOutput(text, stream) {
      onOutput(text, stream);
      start?.heard(text);
    },
    env: {
      ...options.variables,
      ...getProgramEnvironment(folder),
      NODE_ENV: 'production',
      HOST: HERE,
      PORT: String(port),
    },
  });
  let hasEnded = false;
  void app.ended.then(() => {
    hasEnded = true;
  });
  start = new LostStart({ pid: app.pid, port, patienceMs: lostAfterMs });
  const deadline = performance.now() + START_MS;
  try {
    for (;;) {
      const isOwn = await isOwnProgram(port, { pid: app.pid, signal });
      if (isOwn) break;
      if (isOwn === false) {
        throw new Error('Another user of this computer has taken the port of the app. Try again.');
      }
      if (hasEnded) throw new Error(start.ending);
      if (performance.now() > deadline) {
        throw new Error('The app did not answer. Its "start" script has to listen on PORT.');
      }
      const loss = await start.reason();
      if (loss) throw new Error(loss);
      await wait(LOOK_EVERY_MS, undefined, { signal });
    }
    // An app that is already live this way stays live.
    if (!options.wasLive) await refuseNextDev(app.pid);
  } catch (error) {
    await app.end();
    throw error;
  }
  const checkFor = createAnswerChecks(folder, createPrivateFiles(folder, built, script));
  return {
    otherPorts: async () => (await portsOf(app.pid)).filter((other) => other !== port),
    ended: app.ended,
    end: app.end,
    async answer(request, response) {
      const check = await checkFor(request.url ?? '/');
      await forwardRequest({ port, pid: app.pid }, request, response, check);
    },
    upgrade: (request, socket, head) =>
      forwardUpgrade({ port, pid: app.pid }, request, socket, head),
  };
}

/** Returns whether a version has a production build of Next.js. `next dev` may have deleted it. */
async function hasNextBuild(folder: string): Promise<boolean> {
  const written = [...(await readBuiltFiles(folder)).keys()];
  const builds = written.filter((path) => basename(path) === 'BUILD_ID');
  return (await Promise.all(builds.map((path) => pathExists(join(folder, path))))).includes(true);
}

/** Brings a built version to life: by its own server, or by its files. */
export async function startSite(options: SiteStart): Promise<Site> {
  const files = getProjectFiles(options.folder);
  const built = await builtPart(options.folder);
  const shown = options.wasLive && (await files.has('index.html')) ? { pages: '' } : null;
  // Some versions went live with `next dev` and have no build. They start as they did then.
  const keepNextDev = options.wasLive && !(await hasNextBuild(options.folder));
  const app = (await findApp(files, built, { keepNextDev })) ?? shown;
  if (!app) throw new Error(await explainHowToPublish(files));
  if ('script' in app) return startApp(app.script, built, options);
  const pages = join(options.folder, app.pages);
  const privateFiles = createPrivateFiles(pages, {
    has: (path) => built.has(join(app.pages, path)),
  });
  return {
    isMerePages: true,
    answer: (request, response) => answerWithFile(pages, privateFiles, request, response),
    async upgrade(_request, socket) {
      socket.destroy();
    },
    otherPorts: async () => [],
    ended: new Promise(() => {}),
    async end() {},
  };
}
