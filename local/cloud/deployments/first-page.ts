import { once } from 'node:events';
import {
  request as ask,
  createServer,
  type IncomingHttpHeaders,
  type OutgoingHttpHeaders,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { packagesOf, readPackageManifest } from '../../../base/node/project/package-manager';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { HERE } from './forward';
import { outlinePage, type PageOutline, type PageReference } from './page-references';
import type { Site } from './site';

interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
}
type Ask = (url: URL, headers?: OutgoingHttpHeaders) => Promise<Answer>;

const FIRST_PAGE_MS = 60_000;
const MOST_REDIRECTS = 10;
const LONGEST = 4 * 1024 * 1024;
const MOST_NAMES = 3;

/** How the tools call the folder for which they build. */
const BASE_SETTINGS: Record<string, string> = {
  astro: 'base: "/"',
  '@docusaurus/core': 'baseUrl: "/"',
  '@sveltejs/kit': 'paths: { base: "" }',
  nuxt: 'app: { baseURL: "/" }',
  next: 'basePath: ""',
  '@angular/core': '"baseHref": "/"',
  'react-scripts': '"homepage": "/"',
  '@vue/cli-service': 'publicPath: "/"',
  vite: 'base: "/"',
};
/** A module's first import, which no browser can follow: of a package, or of what has to be built. */
const UNBUILT =
  /^(?:\s|\/\/.*\n|\/\*[\s\S]*?\*\/)*import\s*(?:[\w$*\s{},]+?from\s*)?['"](?:(?![./]|\w+:)[^'"]+|[^'"]+\.(?:css|scss|less|svg|png|[jt]sx|ts|vue|svelte))['"]/;

/** In a script. Handbooks have such addresses in their text. */
const OTHER_PROGRAM = /(?<=["'`])(?:http|ws):\/\/(?:localhost|127\.0\.0\.1):\d+/;

/** Answers through a door of its own: the project's address still leads to the former version. */
async function withDoor<Result>(
  site: Pick<Site, 'answer'>,
  work: (port: number) => Promise<Result>,
) {
  const door = createServer((request, response) => {
    site.answer(request, response).catch(() => response.destroy());
  });
  await once(door.listen(0, HERE), 'listening');
  try {
    return await work((door.address() as AddressInfo).port);
  } finally {
    door.close();
    door.closeAllConnections();
  }
}

const asker =
  (port: number, signal: AbortSignal): Ask =>
  ({ host, pathname, search }, own) =>
    new Promise((resolve, reject) => {
      const headers = { Host: host, Accept: '*/*', ...own };
      const options = { host: HERE, port, path: pathname + search, headers, signal, agent: false };
      ask(options, (answer) => {
        let text = '';
        const end = () =>
          resolve({ status: answer.statusCode ?? 500, headers: answer.headers, text });
        answer.setEncoding('utf8').on('data', (piece: string) => {
          text += piece;
          if (text.length > LONGEST) answer.destroy();
        });
        answer.once('error', end).once('close', end);
      })
        .once('error', reject)
        .end();
    });

/**
 * The first page, wherever the app sends its visitors; without an answer where that is another server's, or
 * they never arrive.
 */
async function openPage(ask: Ask, address: URL): Promise<{ url: URL; answer?: Answer }> {
  let url = address;
  // Some apps only go on once they have their cookie back.
  const cookies = new Map<string, string>();
  for (let count = 0; count < MOST_REDIRECTS; count += 1) {
    const answer = await ask(url, {
      Accept: 'text/html',
      ...(cookies.size > 0 && { Cookie: [...cookies.values()].join('; ') }),
    });
    for (const cookie of answer.headers['set-cookie'] ?? []) {
      const [pair = ''] = cookie.split(';');
      cookies.set(pair.split('=')[0] ?? '', pair);
    }
    const { location } = answer.headers;
    const isLed =
      answer.status >= 300 && answer.status < 400 && URL.canParse(location ?? '', url.href);
    if (!isLed) return { url, answer };
    url = new URL(location ?? '', url);
    if (url.origin !== address.origin) break;
  }
  return { url };
}

/** Some apps send everybody to the address that their settings name; others only to a sign-in elsewhere. */
async function leadsAway(ask: Ask, address: URL, { origin }: URL): Promise<boolean> {
  const path = '/about';
  const { url } = await openPage(ask, new URL(path, address));
  return url.href === origin + path;
}

/** Why a browser can't use what a page names; null where it can. */
async function faultOf(
  ask: Ask,
  { kind, url }: PageReference,
  hasImportMap: boolean,
): Promise<'missing' | 'unbuilt' | null> {
  const answer = await ask(url).catch(() => null);
  const type = answer?.headers['content-type'] ?? '';
  // Apps that lead on by themselves answer with a page to whatever is asked.
  if (!answer || answer.status >= 400 || type.includes('html')) return 'missing';
  if (kind === 'script') return null;
  if (kind === 'style') return !type || type.includes('css') ? null : 'unbuilt';
  const isScript = /javascript|ecmascript/.test(type);
  return isScript && (hasImportMap || !UNBUILT.test(answer.text)) ? null : 'unbuilt';
}

/** Where a page asks the project's server while that is developed, or another program for good. */
async function asksElsewhere(ask: Ask, { own, inline }: PageOutline): Promise<string | null> {
  const scripts = own.filter(({ kind }) => kind !== 'style');
  const texts = await Promise.all(
    scripts.map(({ url }) =>
      ask(url).then(
        ({ text }) => text,
        () => '',
      ),
    ),
  );
  const [address] = OTHER_PROGRAM.exec([...inline, ...texts].join('\n')) ?? [];
  return address
    ? `The first page asks ${address}. Where it means the app’s own server, write only the path, such as “/api”.`
    : null;
}

/** What to write where the page was built for a folder of its address, as on GitHub Pages. */
async function adviseBase(ask: Ask, { kind, url }: PageReference, files: ProjectFiles) {
  const parts = url.pathname.split('/').slice(1);
  for (let depth = 1; depth < parts.length; depth += 1) {
    const inner = new URL(`/${parts.slice(depth).join('/')}`, url);
    if (await faultOf(ask, { kind, url: inner }, true)) continue;
    const packages = packagesOf(await readPackageManifest(files));
    const tool = Object.keys(BASE_SETTINGS).find((name) => packages.includes(name)) ?? 'vite';
    const folder = `/${parts.slice(0, depth).join('/')}/`;
    return ` It was built for the folder ${folder}, but the app lies at “/”: write ${BASE_SETTINGS[tool]} into the configuration of its build.`;
  }
  return '';
}

const ADVISE_BUILD =
  ' It has to be built first: give package.json a "build" script that leaves the finished pages in the folder "dist".';

async function judgePage(
  ask: Ask,
  page: URL,
  html: string,
  files: ProjectFiles,
): Promise<string | null> {
  const outline = outlinePage(html, page);
  const { own, isEmpty, hasImportMap } = outline;
  const looked = await Promise.all(
    own.map(async (one) => ({ ...one, fault: await faultOf(ask, one, hasImportMap) })),
  );
  const missing = looked.filter(({ fault }) => fault);
  const script = missing.find(({ kind }) => kind !== 'style');
  const first = script ?? missing[0];
  if (!first) return asksElsewhere(ask, outline);
  const isUnbuilt = missing.some(({ fault }) => fault === 'unbuilt');
  const advice = isUnbuilt ? ADVISE_BUILD : await adviseBase(ask, first, files);
  const more = missing.length - MOST_NAMES;
  const named = missing.slice(0, MOST_NAMES).map(({ url }) => url.pathname);
  const names = `${named.join(', ')}${more > 0 ? ` and ${more} more` : ''}`;
  const isDrawn = looked.some(({ kind, fault }) => kind !== 'style' && !fault);
  if (isEmpty && script && !isDrawn) {
    throw new Error(`The first page stays empty, since browsers can’t use ${names}.${advice}`);
  }
  return `The first page lacks ${names}.${advice}`;
}

/**
 * Looks at a version as a browser would, before anybody else does. Answers what is missing; fails with a
 * sentence for the user where there is nothing to be seen.
 */
export async function lookAtFirstPage(
  site: Pick<Site, 'answer'>,
  host: string,
  files: ProjectFiles,
  parent: AbortSignal,
): Promise<string | null> {
  const signal = AbortSignal.any([parent, AbortSignal.timeout(FIRST_PAGE_MS)]);
  return withDoor(site, async (port) => {
    const ask = asker(port, signal);
    const address = new URL(`http://${host}/`);
    const { url, answer } = await openPage(ask, address).catch(() => {
      parent.throwIfAborted();
      throw new Error('The first page of the app did not load.');
    });
    if (!answer) {
      if (url.origin === address.origin) {
        return `Browsers can’t show the first page: it always leads on, at last to ${url}.`;
      }
      const isLost = url.protocol === 'https:' && url.hostname === address.hostname;
      if (isLost) return `The first page leads to ${url}, but the app is reached by http alone.`;
      return (await leadsAway(ask, address, url).catch(() => false))
        ? `All pages lead to ${url.origin}, and not to the app: write ${address.origin} where its settings name that address.`
        : null;
    }
    const { status, headers, text } = answer;
    if (status >= 500) throw new Error(`The first page of the app answers with error ${status}.`);
    // A server for mere connections asks for an upgrade.
    if (status === 404 || status === 426) {
      return `There is no page at ${url.pathname} (error ${status}). If the app has pages, the program that listens on PORT has to show them, too.`;
    }
    const isPage = status < 400 && headers['content-type']?.includes('html');
    return isPage ? judgePage(ask, url, text, files) : null;
  });
}
