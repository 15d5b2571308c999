import { once } from 'node:events';
import { createServer } from 'node:http';
import { withDeadline } from '../../../base/common/deadline';
import { BrowserProcess } from '../../../base/node/browser-process';
import { findBrowser } from '../../../base/node/find-browser';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { REASON_IN_LOG } from './failed-start-detector';
import { openTab, testPage } from './page-visit';
import { tryRemoveFolder } from './remove-folder';
import { LOOPBACK_ADDRESS } from './request-forwarding';
import type { Site } from './site';

export const EMPTY_PAGE = 'The app’s first page is empty.';
const SHOW_TEXT = 'It needs some visible text at once, such as “Loading…”.';
/** The time limit for loading an app's first page. It is long, because some apps are slow right after they start. */
const FIRST_PAGE_MS = 60_000;

/** Public CDNs with libraries that many pages need. Requests to them are safe: no app's data is stored there. */
const LIBRARY_SITES =
  'EXCLUDE cdn.jsdelivr.net, EXCLUDE unpkg.com, EXCLUDE esm.sh, EXCLUDE cdn.tailwindcss.com';
const SWITCHES = [
  '--headless',
  '--no-startup-window',
  '--no-proxy-server',
  // Blocks the UDP packets of video calls, to which the rules for host names don't apply.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];
/** Matches the errors of browsers for source code that has to be built first. */
const UNBUILT = /resolve module specifier|MIME type of "(?!text\/html)/;

/** Starts a browser that can load only the app's new version and public libraries, and can't change any data. */
export async function startBrowserToCheckFirstPage(appHost: string, profileFolder: string) {
  const address = new URL(`http://${appHost}/`);
  const proxy = createServer();
  const blockRequests = () => void proxy.removeAllListeners('request');
  // Refuses WebSockets, because a page could change data through them.
  proxy.on('upgrade', (_request, socket) => socket.destroy());
  await once(proxy.listen(0, LOOPBACK_ADDRESS), 'listening');
  const { port } = proxy.address() as { port: number };
  const proxyHost = `${LOOPBACK_ADDRESS}:${port}`;
  const rules = `--host-resolver-rules=MAP * ${proxyHost}, ${LIBRARY_SITES}`;
  const launching = findBrowser().then((executable) =>
    BrowserProcess.launch({
      executable,
      profileFolder,
      arguments: [...SWITCHES, rules],
    }),
  );
  const opening = launching.then(openTab);
  opening.catch(() => {});

  return {
    /** Returns a remark for the user if part of the app doesn't work. Throws an error if visitors would see nothing. */
    async check(version: Pick<Site, 'answer'>, files: ProjectFiles, parent: AbortSignal) {
      proxy.removeAllListeners('request').on('request', (request, response) => {
        const { method = '', url, headers } = request;
        if (headers.host === proxyHost) headers.host = appHost;
        const isRead = /^(?:GET|HEAD)$/.test(method) && url !== '/favicon.ico';
        if (isRead && headers.host === appHost)
          version.answer(request, response).catch(() => response.destroy());
        else response.writeHead(403).end();
      });
      const attempt = <Result>(work: () => Promise<Result>) =>
        withDeadline(
          work,
          FIRST_PAGE_MS,
          'The app’s first page took too long to load.',
          parent,
        ).catch(() => null);
      const options = { headers: { accept: 'text/html' }, redirect: 'manual' } as const;
      const ask = (path: string) => attempt(() => fetch(`http://${proxyHost}${path}`, options));
      const response = await ask('/');
      if (!response) throw new Error(`The first page of the app did not load. ${REASON_IN_LOG}`);
      const [target] = /^https?:\/\/[^/]+/.exec(response.headers.get('location') ?? '') ?? [];
      if (target && target !== address.origin) {
        const otherAnswer = await ask('/about');
        if (otherAnswer?.headers.get('location') !== `${target}/about`) return null;
        return `All pages redirect to ${target}, but the app’s address is ${address.origin}. Correct the address in the app’s configuration.`;
      }

      const visit = await attempt(async () => testPage(await opening, address, blockRequests));
      const { status, pathname } = visit ?? { status: response.status, pathname: '/' };
      if (status >= 500) throw new Error(`The app’s first page returns error ${status}.`);
      if (status >= 400 && status !== 401 && status !== 403) {
        return `There is no page at ${pathname} (error ${status}). If the app has pages, the server that listens on PORT must also serve them.`;
      }
      if (!visit) return null;
      if (visit.errorText === 'net::ERR_TOO_MANY_REDIRECTS')
        return 'The app’s first page redirects in an endless loop.';
      const [file, ...others] = visit.missing;
      const [origin] = visit.otherAddresses;
      const remarks = [
        file && `The app’s first page can’t load ${[file, ...others.slice(0, 2)].join(', ')}.`,
        file &&
          ((await files.has(file.slice(1)))
            ? `If visitors should see these files, move them to the folder “public”, for example to public${file}.`
            : 'Check the paths of the missing files. If the build has added a folder name to these paths, set the build’s base path to “/”.'),
        visit.errors.some((error) => UNBUILT.test(error)) &&
          'The page must be built first. Add a "build" script to package.json that writes the finished pages to the folder "dist".',
        origin &&
          `The first page sends requests to ${origin}, which is not part of the published app. To use the app’s own server, replace these URLs with paths such as “/api”.`,
      ];
      const text = remarks.filter(Boolean).join(' ');
      if (visit.isEmpty) throw new Error(`${EMPTY_PAGE} ${text || visit.errors[0] || SHOW_TEXT}`);
      return text || null;
    },

    async [Symbol.asyncDispose]() {
      proxy.close();
      proxy.closeAllConnections();
      const browser = await launching.catch(() => null);
      // Closes the browser instead of killing it, so that it removes its temporary files.
      await browser?.close();
      browser?.kill();
      await tryRemoveFolder(profileFolder);
    },
  };
}
