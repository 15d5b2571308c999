import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { BrowserProcess } from '../../../base/node/browser-process';
import { findBrowser } from '../../../base/node/find-browser';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { HERE } from './forward';
import { visitPage } from './page-visit';
import { removeFolder } from './remove-folder';
import type { Site } from './site';

export const EMPTY_PAGE = 'The first page is empty.';
const FIRST_PAGE_MS = 60_000;
/** A page in an endless loop never replies to the browser. */
const LONGEST_VISIT_MS = 30_000;

/** Many pages fail without the libraries from these sites, which store no data of apps. */
const LIBRARY_SITES = ['cdn.jsdelivr.net', 'unpkg.com', 'esm.sh', 'cdn.tailwindcss.com'];
/** The rules for host names don't apply to the UDP packets of video calls. */
const NO_CALLS = '--webrtc-ip-handling-policy=disable_non_proxied_udp';
/** What browsers report about source code that has to be built. */
const UNBUILT = /resolve module specifier|MIME type of "(?!text\/html)/;

/**
 * Starts the installed browser, which will look at the first page of a version before it goes live. It reaches
 * only that version and public libraries, and can't change anything, because the app's data is real.
 */
export async function prepareFirstPageCheck(host: string, profileFolder: string) {
  const address = new URL(`http://${host}/`);
  const door = createServer();
  // Without a listener, requests get no response.
  const holdRequests = () => void door.removeAllListeners('request');
  // Some servers would open a websocket although its request was forwarded as an ordinary one.
  door.on('upgrade', (_request, socket) => socket.destroy());
  await once(door.listen(0, HERE), 'listening');
  const { port } = door.address() as AddressInfo;
  const rules = [`MAP * ${HERE}:${port}`, ...LIBRARY_SITES.map((name) => `EXCLUDE ${name}`)];
  const switches = ['--headless', '--no-proxy-server', `--host-resolver-rules=${rules}`, NO_CALLS];
  const launching = findBrowser()
    .then((executable) => BrowserProcess.launch({ executable, profileFolder, arguments: switches }))
    .catch(() => null);

  return {
    /** Returns a remark on what doesn't work, and throws an error if visitors would see nothing. */
    async check(version: Pick<Site, 'answer'>, files: ProjectFiles, parent: AbortSignal) {
      door.removeAllListeners('request').on('request', (request, response) => {
        const isRead = request.method === 'GET' || request.method === 'HEAD';
        // The function "ask" can't send another host, because "fetch" sets it.
        if (request.headers.host === `${HERE}:${port}`) request.headers.host = host;
        // The browser requests an icon by itself, but some apps store something at each address.
        const isIcon = request.url === '/favicon.ico';
        const isAllowed = isRead && !isIcon && request.headers.host === host;
        if (isAllowed) version.answer(request, response).catch(() => response.destroy());
        else response.writeHead(403).end();
      });
      const signal = AbortSignal.any([parent, AbortSignal.timeout(FIRST_PAGE_MS)]);
      const ask = (path: string) => {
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

      const visiting = launching
        .then((browser) => browser && visitPage(browser, address, holdRequests))
        .catch(() => null);
      const limit = wait(LONGEST_VISIT_MS, null, { signal: parent, ref: false });
      const visit = await Promise.race([visiting, limit]);
      const { status, path } = visit ?? { status: response.status, path: '/' };
      if (status >= 500) throw new Error(`The first page returns error ${status}.`);
      if (status >= 400 && status !== 401 && status !== 403) {
        return `There is no page at ${path} (error ${status}). If the app has pages, the program that listens on PORT has to show them, too.`;
      }
      if (!visit) return null;
      if (visit.errorText === 'net::ERR_TOO_MANY_REDIRECTS')
        return 'The first page redirects without end.';
      const [file, ...others] = visit.missing;
      const [origin] = visit.otherAddresses;
      const remarks = [
        file && `The first page can’t load ${[file, ...others.slice(0, 2)].join(', ')}.`,
        file &&
          ((await files.has(file.slice(1)))
            ? `If everyone may read such files, move them to the folder “public”, for example to public${file}.`
            : 'Check these paths. If a build has added a folder to them, set its base path to “/”.'),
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
      const browser = await launching;
      // Unlike a browser that is killed, one that closes removes its temporary files.
      await browser?.close();
      browser?.kill();
      await removeFolder(profileFolder);
    },
  };
}
