import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { html } from 'hono/html';
import { getErrorMessage } from '../../../base/common/message-of';
import { succeeds } from '../../../base/common/succeeds';
import { createServicePageHeaders, renderHtmlPage } from '../service-page';
import type { Deployment, DeploymentStore } from './deployment-store';
import type { Site } from './site';

interface AppRunnerOptions {
  store: Pick<DeploymentStore, 'read' | 'deployedAt' | 'deployedByVisit' | 'noteVisit'>;
  /** Starts a version that has already been built. */
  start(deployment: Deployment, signal: AbortSignal): Promise<Site>;
  /** Called when the program of a version has ended by itself, or couldn't be started. */
  onEnded(id: string, reason: string): void;
}

interface LiveSite {
  site: Promise<Site>;
  /** Used to cancel the app's start. */
  starting: AbortController;
  /** The number of requests and connections that are using the app. */
  visits: number;
  /** The number of requests in progress, except for event streams, which never end. */
  answers: number;
  timer?: NodeJS.Timeout;
  /** Whether the app consists only of static pages, for which no program runs. */
  isStatic: boolean;
}

interface Successor {
  /** Whether the previously live version was stopped so that this version can start. */
  hasFormerEnded: boolean;
  /** Resolves when the new version is live or has failed. */
  settled: Promise<void>;
}

/** The number of apps whose programs always run. The others run only while they are being used. */
const ALWAYS_RUNNING_APPS = 5;
const IDLE_MS = 15 * 60_000;
/** The shortest time between two recorded visits of the same app. */
const VISIT_INTERVAL_MS = 60_000;
/** The pause before a crashed app is started again. It doubles with each crash, up to `IDLE_MS`. */
const FIRST_PAUSE_MS = 10_000;
/** How long a version can take to finish its responses before its program is ended. */
const LAST_RESPONSES_MS = 5000;
/**
 * How long a replaced version can take to finish its responses. The limit is generous, because the new version is
 * already running and doesn't wait for the old one.
 */
export const REPLACED_VERSION_TIMEOUT_MS = 5 * 60_000;

/**
 * Returns whether a request is for an event stream. Event streams never end by themselves, and pages reconnect after an
 * interruption.
 */
const isEventStream = ({ method, headers }: IncomingMessage) =>
  method === 'GET' && headers.accept?.includes('text/event-stream') === true;

/** Sends an error page to the visitor. If the response has already begun, closes the connection instead. */
async function sendErrorPage(
  response: ServerResponse,
  status: number,
  title: string,
  text: string,
) {
  if (response.headersSent) return response.destroy();
  const page = await renderHtmlPage(title, html`<p>${text}</p>`);
  response.writeHead(status, {
    ...createServicePageHeaders(),
    'Content-Type': 'text/html; charset=utf-8',
  });
  response.end(String(page));
}

/** Manages the published apps. Most of their programs run only while they are being used. */
export function createAppRunner({ store, start, onEnded }: AppRunnerOptions) {
  const sites = new Map<string, LiveSite>();
  /** When the latest visit was recorded, by project. */
  const visitedAt = new Map<string, number>();
  const pauses = new Map<string, number>();
  /** The new versions that are about to replace a live one, by the ID of the version that they replace. */
  const successors = new Map<string, Successor>();
  let isClosed = false;

  function addSite(id: string, begin: (signal: AbortSignal) => Promise<Site>): LiveSite {
    const starting = new AbortController();
    const site = begin(starting.signal);
    const live: LiveSite = { site, starting, visits: 0, answers: 0, isStatic: false };
    sites.set(id, live);
    const startedAt = performance.now();
    const removeEnded = (reason: string) => {
      clearTimeout(live.timer);
      if (sites.get(id) !== live) return;
      sites.delete(id);
      onEnded(id, reason);
      restartAppAfterPause(id, performance.now() - startedAt);
    };
    site.then(
      ({ ended, isStatic = false }) => {
        live.isStatic = isStatic;
        void ended.then((code) =>
          removeEnded(`The app ended${code ? ` with exit code ${code}` : ''}.`),
        );
      },
      (error) => removeEnded(getErrorMessage(error)),
    );
    endWhenIdle(id, live);
    return live;
  }

  /** Restarts a published app after a crash, following a pause. If a visitor comes earlier, the app starts at once. */
  function restartAppAfterPause(id: string, ranForMs: number): void {
    const previousPause = ranForMs < IDLE_MS ? pauses.get(id) : undefined;
    const pause = previousPause ? Math.min(2 * previousPause, IDLE_MS) : FIRST_PAUSE_MS;
    pauses.set(id, pause);
    setTimeout(() => void wake(), pause).unref();
  }

  /** Returns the versions whose programs always run: those that were visited last. */
  function* getAlwaysRunning(): Generator<string> {
    let programs = 0;
    for (const id of store.deployedByVisit()) {
      yield id;
      if (!sites.get(id)?.isStatic) programs += 1;
      if (programs === ALWAYS_RUNNING_APPS) return;
    }
  }

  /**
   * Starts the recently visited apps one after the other, because starting all at once would slow down the computer.
   */
  async function wake(): Promise<void> {
    if (isClosed) return;
    for (const id of getAlwaysRunning()) {
      const deployment = successors.has(id) ? null : store.read(id);
      if (deployment?.is_deployed) await siteOf(deployment).site.catch(() => {});
      if (isClosed) return;
    }
  }

  function endWhenIdle(id: string, live: LiveSite): void {
    clearTimeout(live.timer);
    live.timer = setTimeout(() => {
      if (live.isStatic) return;
      if ([...getAlwaysRunning()].includes(id)) endWhenIdle(id, live);
      else void end(id);
    }, IDLE_MS);
    live.timer.unref();
  }

  function noteVisit({ project_id }: Deployment): void {
    const now = performance.now();
    if (now - (visitedAt.get(project_id) ?? Number.NEGATIVE_INFINITY) < VISIT_INTERVAL_MS) return;
    visitedAt.set(project_id, now);
    // If another program has locked the database, this visit isn't recorded, but a later one will be.
    void succeeds(Promise.resolve().then(() => store.noteVisit(project_id)));
  }

  async function end(id: string): Promise<void> {
    const live = sites.get(id);
    if (!live) return;
    sites.delete(id);
    clearTimeout(live.timer);
    live.starting.abort();
    await live.site.then(
      (site) => site.end(),
      () => {},
    );
  }

  function siteOf(deployment: Deployment): LiveSite {
    if (isClosed) throw new Error('The service is shutting down.');
    const { id } = deployment;
    return sites.get(id) ?? addSite(id, (signal) => start(deployment, signal));
  }

  async function use(
    deployment: Deployment,
    work: (site: Site) => Promise<void>,
    answers: 0 | 1 = 0,
  ) {
    const { id } = deployment;
    const live = siteOf(deployment);
    clearTimeout(live.timer);
    live.visits += 1;
    live.answers += answers;
    try {
      await work(await live.site);
    } finally {
      live.visits -= 1;
      live.answers -= answers;
      if (live.visits === 0 && sites.get(id) === live) endWhenIdle(id, live);
    }
  }

  /**
   * Returns the version that responds at an address. While a new version is starting, this may wait until it is live or
   * has failed.
   */
  async function deployedAt(label: string): Promise<Deployment | null> {
    for (;;) {
      const deployment = store.deployedAt(label);
      const successor = deployment && successors.get(deployment.id);
      if (!successor) return deployment;
      const isUp = !successor.hasFormerEnded && (await succeeds(siteOf(deployment).site));
      if (store.deployedAt(label)?.id !== deployment.id) continue;
      if (isUp && !successor.hasFormerEnded) return deployment;
      await successor.settled;
    }
  }

  async function retire(id: string, patienceMs = LAST_RESPONSES_MS): Promise<void> {
    const live = sites.get(id);
    const deadline = performance.now() + patienceMs;
    while (live && live.answers > 0 && performance.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    await end(id);
  }

  return {
    /** Starts the apps that were visited most recently, so that they are ready for the next visitor. */
    wake,

    /** Registers a version whose program has just been started, so that it receives requests. */
    take: (id: string, site: Site) => void addSite(id, async () => site),

    /** Ends a version's program once it has answered all open requests, or after a time limit. */
    retire,

    running: async (id: string): Promise<Site | null> =>
      (await sites.get(id)?.site.catch(() => null)) ?? null,

    /**
     * Replaces the live version with the new version that `startSuccessor` starts. If the two versions can't run at the
     * same time, `startSuccessor` calls `endFormerVersion` to stop the live version. Requests then wait for the new
     * version. If the new version fails, the live version is started again.
     */
    async replaceLiveVersion(
      former: Deployment,
      startSuccessor: (endFormerVersion: () => Promise<void>) => Promise<void>,
    ): Promise<void> {
      const successor: Successor = { hasFormerEnded: false, settled: Promise.resolve() };
      const replacement = startSuccessor(async () => {
        successor.hasFormerEnded = true;
        await retire(former.id);
      });
      successor.settled = replacement.catch(() => {});
      successors.set(former.id, successor);
      try {
        await replacement;
      } catch (error) {
        if (successor.hasFormerEnded) void use(former, async () => {}).catch(() => {});
        throw error;
      } finally {
        successors.delete(former.id);
      }
    },

    async answer(label: string, request: IncomingMessage, response: ServerResponse) {
      try {
        const deployment = await deployedAt(label);
        if (deployment) {
          noteVisit(deployment);
          const answer = (site: Site) => site.answer(request, response);
          return await use(deployment, answer, isEventStream(request) ? 0 : 1);
        }
        const text = 'The app was taken offline, or was never published.';
        await sendErrorPage(response, 404, 'No app at this address', text);
      } catch (error) {
        console.error('[deployments] an app did not respond', error);
        const text = 'Reload the page. If that doesn’t help, publish the app again.';
        await sendErrorPage(response, 502, 'This app is not responding', text);
      }
    },

    async upgrade(label: string, request: IncomingMessage, socket: Duplex, head: Buffer) {
      try {
        const deployment = await deployedAt(label);
        if (deployment) await use(deployment, (site) => site.upgrade(request, socket, head));
        else socket.destroy();
      } catch {
        socket.destroy();
      }
    },

    close() {
      isClosed = true;
      return Promise.all([...sites.keys()].map(end));
    },
  };
}

export type AppRunner = ReturnType<typeof createAppRunner>;
