import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { BrowserProcess } from '../../../base/node/browser-process';
import { findBrowser } from '../../../base/node/find-browser';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { HERE } from './forward';
import { openTab } from './page-visit';
import { removeFolder } from './remove-folder';
import type { Site } from './site';

type Ask = (path: string) => Promise<Response>;

export const EMPTY_PAGE = 'The first page is empty.';
const FIRST_PAGE_MS = 60_000;
/** A page in an endless loop never replies to the browser. */
const LONGEST_VISIT_MS = 15_000;

/** Many pages fail without the libraries from these sites, which store no data of apps. */
const LIBRARY_SITES = ['cdn.jsdelivr.net', 'unpkg.com', 'esm.sh', 'cdn.tailwindcss.com'];
/** What browsers report about source code that has to be built. */
const UNBUILT = /resolve module specifier|MIME type of "(?!text\/html)/;

/** Says what to change so that browsers find a missing file. */
async function adviseOnFile(ask: Ask, path: string, files: ProjectFiles): Promise<string> {
  const source = path.slice(1);
  if (await files.has(source))
    return `If everyone may read ${source}, move it to public/${source}.`;
  const [, folder, file] = /^(\/[^/]+)(\/.+)/.exec(path) ?? [];
  const found = file ? await ask(file).catch(() => null) : null;
  return found?.ok && !found.headers.get('content-type')?.includes('html')
    ? `The page was built for the folder ${folder}/, but the app is at “/”: change the base path in the settings of the build, such as base: "/" for Vite.`
    : '';
}

/**
 * Starts the installed browser, which will look at the first page of a version before it goes live. It reaches
 * only that version and public libraries, and can't change anything, because the app's data is real.
 */
export async function prepareFirstPageCheck(host: string, profileFolder: string) {
  const address = new URL(`http://${host}/`);
  let site: Pick<Site, 'answer'> | null = null;
  let holdsBrowserRequests = false;
  const door = createServer((request, response) => {
    const isRead = request.method === 'GET' || request.method === 'HEAD';
    // The function "ask" can't send another host, because "fetch" sets it.
    if (request.headers.host === `${HERE}:${port}`) request.headers.host = host;
    else if (holdsBrowserRequests) return;
    const isAllowed = isRead && request.headers.host === host;
    if (site && isAllowed) site.answer(request, response).catch(() => response.destroy());
    else response.writeHead(403).end();
  });
  // Some servers would open a websocket although its request was forwarded as an ordinary one.
  door.on('upgrade', (_request, socket) => socket.destroy());
  await once(door.listen(0, HERE), 'listening');
  const { port } = door.address() as AddressInfo;
  const rules = [`MAP * ${HERE}:${port}`, ...LIBRARY_SITES.map((name) => `EXCLUDE ${name}`)];
  const switches = [
    '--headless',
    '--no-proxy-server',
    `--host-resolver-rules=${rules}`,
    // These rules don't apply to the UDP packets of video calls.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  ];
  const launching = findBrowser().then((executable) =>
    BrowserProcess.launch({ executable, profileFolder, arguments: switches }),
  );
  const open = () => launching.then((browser) => openTab(browser, address)).catch(() => null);
  let opening = open();

  return {
    /** Returns a remark on what doesn't work, and throws an error if visitors would see nothing. */
    async check(version: Pick<Site, 'answer'>, files: ProjectFiles, parent: AbortSignal) {
      if (site) opening = open();
      holdsBrowserRequests = false;
      site = version;
      const signal = AbortSignal.any([parent, AbortSignal.timeout(FIRST_PAGE_MS)]);
      const ask: Ask = (path) => {
        const headers = { accept: 'text/html' };
        return fetch(`http://${HERE}:${port}${path}`, { headers, redirect: 'manual', signal });
      };
      const response = await ask('/').catch(() => {
        parent.throwIfAborted();
        throw new Error('The first page of the app did not load.');
      });
      const [target] = /^https?:\/\/[^/]+/.exec(response.headers.get('location') ?? '') ?? [];
      if (target && target !== address.origin) {
        // Unlike a sign-in on another site, a wrong address in the settings keeps the path of each page.
        const other = await ask('/about').catch(() => null);
        return other?.headers.get('location') === `${target}/about`
          ? `All pages redirect to ${target}, but the app is at ${address.origin}. Change the address in its settings.`
          : null;
      }
      if (response.ok && !response.headers.get('content-type')?.includes('html')) return null;

      const holdRequests = () => {
        holdsBrowserRequests = true;
      };
      const visiting = opening.then((visitPage) => visitPage?.(holdRequests)).catch(() => null);
      const limit = wait(LONGEST_VISIT_MS, null, { signal: parent, ref: false });
      const visit = await Promise.race([visiting, limit]);
      const { status, path } = visit ?? { status: response.status, path: '/' };
      if (status >= 500) throw new Error(`The first page returns error ${status}.`);
      // Servers that only accept websockets reply with 426.
      if (status === 404 || status === 426) {
        return `There is no page at ${path} (error ${status}). If the app has pages, the program that listens on PORT has to show them, too.`;
      }
      if (!visit) return null;
      if (visit.hasEndlessRedirects) return 'The first page redirects without end.';
      const [file, ...others] = visit.missing;
      const [origin] = visit.otherAddresses;
      const remarks = [
        file && `The first page can’t load ${[file, ...others.slice(0, 2)].join(', ')}.`,
        file && (await adviseOnFile(ask, file, files)),
        visit.errors.some((error) => UNBUILT.test(error)) &&
          'The page has to be built first: give package.json a "build" script that leaves the finished pages in the folder "dist".',
        origin &&
          `The first page sends requests to ${origin}. If that is the app’s own server, write only the path, such as “/api”.`,
      ];
      const text = remarks.filter(Boolean).join(' ');
      if (visit.isEmpty) throw new Error(`${EMPTY_PAGE} ${text || visit.errors[0] || ''}`.trim());
      return text || null;
    },

    async [Symbol.asyncDispose]() {
      door.close();
      door.closeAllConnections();
      const browser = await launching.catch(() => null);
      // Unlike a browser that is killed, one that closes removes its temporary files.
      await browser?.close();
      browser?.kill();
      await removeFolder(profileFolder);
    },
  };
}
