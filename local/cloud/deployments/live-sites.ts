/*
 * Starts the program of a published app at its first request, shares it among later ones, and ends
 * it after a time without use. `answer` and `upgrade` find the deployment for a label and pass
 * through `use`, which counts the requests under way and sets the idle timer when the last one is
 * done. `take` enters a site that already runs, and `retire` and `close` end sites through the
 * same `end`. All of them share one map, keyed by the deployment's id.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { html } from 'hono/html';
import { servicePage, servicePageHeaders } from '../service-page';
import type { Deployment, DeploymentStore } from './deployment-store';
import type { Site } from './site';

interface LiveSiteOptions {
  store: Pick<DeploymentStore, 'deployedAt'>;
  /** Starts a version that was built before. */
  start(deployment: Deployment, signal: AbortSignal): Promise<Site>;
}

interface LiveSite {
  site: Promise<Site>;
  /** For a site that is still starting. */
  starting: AbortController;
  /**
   * Requests under way, including those that wait for the start. The idle timer is set again only
   * when this is back at 0.
   */
  requests: number;
  timer?: NodeJS.Timeout;
}

const IDLE_MS = 15 * 60_000;
/** For answers that are under way while their version is replaced. */
const LAST_ANSWERS_MS = 5000;

async function explain(response: ServerResponse, status: number, title: string, text: string) {
  // Once the headers are out, the status can't change any more, so the connection is cut instead.
  if (response.headersSent) return response.destroy();
  const page = await servicePage(title, html`<p>${text}</p>`);
  response.writeHead(status, {
    ...servicePageHeaders(),
    'Content-Type': 'text/html; charset=utf-8',
  });
  response.end(String(page));
}

/** The published apps. Their programs run only while somebody uses them. */
export function createLiveSites({ store, start }: LiveSiteOptions) {
  // Sites enter while they are still starting, so requests that arrive together share one start.
  const sites = new Map<string, LiveSite>();

  function keep(id: string, begin: (signal: AbortSignal) => Promise<Site>): LiveSite {
    const starting = new AbortController();
    const site = begin(starting.signal);
    const live: LiveSite = { site, starting, requests: 0 };
    sites.set(id, live);
    const forget = () => {
      clearTimeout(live.timer);
      // The id may belong to a newer start by now, which has to stay.
      if (sites.get(id) === live) sites.delete(id);
    };
    // The next request starts it again.
    site.then(({ ended }) => ended.then(forget), forget);
    // Also ends a site that was taken but never visited; `use` stops this timer at once.
    rest(id, live);
    return live;
  }

  function rest(id: string, live: LiveSite): void {
    clearTimeout(live.timer);
    live.timer = setTimeout(() => void end(id), IDLE_MS);
    live.timer.unref();
  }

  async function end(id: string): Promise<void> {
    const live = sites.get(id);
    if (!live) return;
    // Removed before the end is awaited, so a request that comes meanwhile starts a new site.
    sites.delete(id);
    clearTimeout(live.timer);
    live.starting.abort();
    await live.site.then(
      (site) => site.end(),
      () => {},
    );
  }

  async function use(deployment: Deployment, work: (site: Site) => Promise<void>) {
    const { id } = deployment;
    const live = sites.get(id) ?? keep(id, (signal) => start(deployment, signal));
    clearTimeout(live.timer);
    live.requests += 1;
    try {
      await work(await live.site);
    } finally {
      live.requests -= 1;
      // With two requests, the first to finish leaves 1 and sets no timer; the second leaves 0 and
      // does. A site no longer in the map gets none, because the timer ends whatever has this id.
      if (live.requests === 0 && sites.get(id) === live) rest(id, live);
    }
  }

  return {
    /** A version that was just started is the one to use. */
    take: (id: string, site: Site) => void keep(id, async () => site),

    /** Ends a version that was replaced, once it has given its last answers. */
    async retire(id: string): Promise<void> {
      const live = sites.get(id);
      const deadline = performance.now() + LAST_ANSWERS_MS;
      while (live && live.requests > 0 && performance.now() < deadline) {
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
      // Requests still open after the 5 seconds aren't waited for.
      await end(id);
    },

    async answer(label: string, request: IncomingMessage, response: ServerResponse) {
      try {
        const deployment = store.deployedAt(label);
        // Without "await", a failed start or answer would skip the catch block below, and the
        // visitor would get no explanation.
        if (deployment) return await use(deployment, (site) => site.answer(request, response));
        const text = 'It was taken offline, or never published.';
        await explain(response, 404, 'There is no app here', text);
      } catch (error) {
        console.error('[deployments] an app did not answer', error);
        const text = 'Load the page again, or publish a new version.';
        await explain(response, 502, 'This app does not answer', text);
      }
    },

    async upgrade(label: string, request: IncomingMessage, socket: Duplex, head: Buffer) {
      const deployment = store.deployedAt(label);
      if (!deployment) return void socket.destroy();
      await use(deployment, (site) => site.upgrade(request, socket, head)).catch(() =>
        socket.destroy(),
      );
    },

    close: () => Promise.all([...sites.keys()].map(end)),
  };
}

export type LiveSites = ReturnType<typeof createLiveSites>;
