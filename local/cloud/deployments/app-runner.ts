import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { html } from 'hono/html';
import { messageOf } from '../../../base/common/message-of';
import { succeeds } from '../../../base/common/succeeds';
import { renderServicePage, createServicePageHeaders } from '../service-page';
import type { Deployment, DeploymentStore } from './deployment-store';
import type { Site } from './site';

interface LiveSiteOptions {
  store: Pick<DeploymentStore, 'read' | 'deployedAt' | 'deployedByVisit' | 'noteVisit'>;
  /** Starts a version that was built before. */
  start(deployment: Deployment, signal: AbortSignal): Promise<Site>;
  /** Hears of each version whose program has ended by itself, or did not begin. */
  onEnded(id: string, reason: string): void;
}

interface LiveSite {
  site: Promise<Site>;
  /** For a site that is still starting. */
  starting: AbortController;
  /** Whoever uses it now. */
  visits: number;
  /** Those among them that wait for an answer which has an end. */
  answers: number;
  timer?: NodeJS.Timeout;
  /** Nothing of it runs. */
  isMerePages: boolean;
}

interface Successor {
  /** The version before has ended for it. */
  hasTurn: boolean;
  /** Once it is live, or has failed. */
  settled: Promise<void>;
}

/** So many programs run whether or not somebody uses them: the others rest. */
const MOST_AWAKE = 5;
const IDLE_MS = 15 * 60_000;
/** Which app was visited last need not be known any better. */
const VISIT_MS = 60_000;
/** Before one that has ended by itself is started again. It doubles with each time, up to the longest. */
const FIRST_PAUSE_MS = 10_000;
/** For answers that are under way while their version ends. */
const LAST_ANSWERS_MS = 5000;
/** Where another version answers already, nobody has to hurry. */
export const REPLACED_VERSION_TIMEOUT_MS = 5 * 60_000;

/** A page that listens for news never stops by itself, and comes back when it is cut off. */
const isEndless = ({ method, headers }: IncomingMessage) =>
  method === 'GET' && headers.accept?.includes('text/event-stream') === true;

async function explain(response: ServerResponse, status: number, title: string, text: string) {
  if (response.headersSent) return response.destroy();
  const page = await renderServicePage(title, html`<p>${text}</p>`);
  response.writeHead(status, {
    ...createServicePageHeaders(),
    'Content-Type': 'text/html; charset=utf-8',
  });
  response.end(String(page));
}

/** The published apps. Most of their programs run only while somebody uses them. */
export function createAppRunner({ store, start, onEnded }: LiveSiteOptions) {
  const sites = new Map<string, LiveSite>();
  /** By project. */
  const visitedAt = new Map<string, number>();
  /** By version, how long it waits if it ends by itself. */
  const pauses = new Map<string, number>();
  /** By the version whose place they are to take. */
  const successors = new Map<string, Successor>();
  let isClosed = false;

  function keep(id: string, begin: (signal: AbortSignal) => Promise<Site>): LiveSite {
    const starting = new AbortController();
    const site = begin(starting.signal);
    const live: LiveSite = { site, starting, visits: 0, answers: 0, isMerePages: false };
    sites.set(id, live);
    const begun = performance.now();
    const forget = (reason: string) => {
      clearTimeout(live.timer);
      if (sites.get(id) !== live) return;
      sites.delete(id);
      onEnded(id, reason);
      tryAgain(id, performance.now() - begun);
    };
    site.then(
      ({ ended, isMerePages = false }) => {
        live.isMerePages = isMerePages;
        void ended.then((code) => forget(`The app ended${code ? ` with exit code ${code}` : ''}.`));
      },
      (error) => forget(messageOf(error)),
    );
    rest(id, live);
    return live;
  }

  /** Whoever asks for the app meanwhile starts it at once. */
  function tryAgain(id: string, ranForMs: number): void {
    const before = ranForMs < IDLE_MS ? pauses.get(id) : undefined;
    const pause = before ? Math.min(2 * before, IDLE_MS) : FIRST_PAUSE_MS;
    pauses.set(id, pause);
    setTimeout(() => void wake(), pause).unref();
  }

  /** The versions that run whether or not somebody uses them. */
  function* awake(): Generator<string> {
    let programs = 0;
    for (const id of store.deployedByVisit()) {
      yield id;
      if (!sites.get(id)?.isMerePages) programs += 1;
      if (programs === MOST_AWAKE) return;
    }
  }

  /** One after the other, so that the user keeps most of his computer. */
  async function wake(): Promise<void> {
    if (isClosed) return;
    for (const id of awake()) {
      const deployment = successors.has(id) ? null : store.read(id);
      if (deployment?.is_deployed) await siteOf(deployment).site.catch(() => {});
      if (isClosed) return;
    }
  }

  function rest(id: string, live: LiveSite): void {
    clearTimeout(live.timer);
    live.timer = setTimeout(() => {
      if (live.isMerePages) return;
      if ([...awake()].includes(id)) rest(id, live);
      else void end(id);
    }, IDLE_MS);
    live.timer.unref();
  }

  function noteVisit({ project_id }: Deployment): void {
    const now = performance.now();
    if (now - (visitedAt.get(project_id) ?? Number.NEGATIVE_INFINITY) < VISIT_MS) return;
    visitedAt.set(project_id, now);
    // Another program may have locked the database for a moment: the next visit is noted.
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
    if (isClosed) throw new Error('The service is ending.');
    const { id } = deployment;
    return sites.get(id) ?? keep(id, (signal) => start(deployment, signal));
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
      if (live.visits === 0 && sites.get(id) === live) rest(id, live);
    }
  }

  /** The version that answers, once it is settled which one does. */
  async function deployedAt(label: string): Promise<Deployment | null> {
    for (;;) {
      const deployment = store.deployedAt(label);
      const successor = deployment && successors.get(deployment.id);
      if (!successor) return deployment;
      // One that has rested may lack what its successor has taken.
      const isUp = !successor.hasTurn && (await succeeds(siteOf(deployment).site));
      if (store.deployedAt(label)?.id !== deployment.id) continue;
      if (isUp && !successor.hasTurn) return deployment;
      await successor.settled;
    }
  }

  async function retire(id: string, patienceMs = LAST_ANSWERS_MS): Promise<void> {
    const live = sites.get(id);
    const deadline = performance.now() + patienceMs;
    while (live && live.answers > 0 && performance.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    await end(id);
  }

  return {
    /** Starts the apps that were visited last. */
    wake,

    /** A version that was just started is the one to use. */
    take: (id: string, site: Site) => void keep(id, async () => site),

    /** Ends a version once it has given its last answers. */
    retire,

    /** The program of a version; null while nobody uses that. */
    running: async (id: string): Promise<Site | null> =>
      (await sites.get(id)?.site.catch(() => null)) ?? null,

    /**
     * Lets another version come to take the place of this one. When that takes its turn, this one ends
     * first, and requests wait; where it fails then, this one is there again.
     */
    async succeed(
      former: Deployment,
      come: (takeTurn: () => Promise<void>) => Promise<void>,
    ): Promise<void> {
      const successor: Successor = { hasTurn: false, settled: Promise.resolve() };
      const coming = come(async () => {
        successor.hasTurn = true;
        await retire(former.id);
      });
      successor.settled = coming.catch(() => {});
      successors.set(former.id, successor);
      try {
        await coming;
      } catch (error) {
        if (successor.hasTurn) void use(former, async () => {}).catch(() => {});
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
          return await use(deployment, answer, isEndless(request) ? 0 : 1);
        }
        const text = 'It was taken offline, or never published.';
        await explain(response, 404, 'There is no app here', text);
      } catch (error) {
        console.error('[deployments] an app did not answer', error);
        const text = 'Load the page again, or publish a new version.';
        await explain(response, 502, 'This app does not answer', text);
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
