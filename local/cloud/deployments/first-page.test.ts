/*
 * Runs the check of an app's first page against small sites held in memory, each described by a
 * map from path to text. `look` turns such a map into a site and a project and hands both to
 * `lookAtFirstPage`. The three tables cover its three outcomes: null for a page that works, a
 * rejection for one that stays empty, and a remark for one that can go live although something is
 * missing. Rows share a page template and a style sheet entry, so a row without that entry makes
 * the style sheet the missing file.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { expect, it } from 'vitest';
import { projectWith } from '../../../base/node/project/project-files-fixture';
import { lookAtFirstPage } from './first-page';

/**
 * Other endings, such as jsx, go out as application/octet-stream, which browsers refuse to run as
 * a module script.
 */
const TYPES: Record<string, string> = { js: 'text/javascript', css: 'text/css', html: 'text/html' };

/**
 * An app that has these files, and leads on where one begins with a "/" or "https:". Whoever has its cookie
 * gets those whose names end with "+".
 */
function look(files: Record<string, string>, packages: object = {}) {
  const site = {
    async answer(request: IncomingMessage, response: ServerResponse) {
      const path = request.url === '/' ? '/index.html' : (request.url ?? '');
      // With a cookie, the name with "+" comes first, then the plain name, then "*". So a page
      // that leads to itself at first can show "Hello" on the second request, because the first
      // answer has set the cookie.
      const text = files[request.headers.cookie ? `${path}+` : path] ?? files[path] ?? files['*'];
      response.setHeader('Set-Cookie', 'visitor=1; Path=/');
      // The "*" page keeps its HTML type even at a path like /lost.js, just as an app that answers
      // everything with its page would send it.
      const ending = text === files['*'] ? 'html' : (path.split('.').at(-1) ?? '');
      response.setHeader('Content-Type', TYPES[ending] ?? 'application/octet-stream');
      if (text === undefined) response.statusCode = 404;
      if (text === 'Upgrade Required') response.statusCode = 426;
      // The whole text has to be one address without spaces: a script that begins with "// Begins"
      // is therefore sent as a file.
      if (text && /^(?:\/|https:)\S*$/.test(text)) {
        response.writeHead(302, { Location: text }).end();
      } else response.end(text);
    },
  };
  const { signal } = new AbortController();
  const project = projectWith({ devDependencies: packages });
  return lookAtFirstPage(site, 'shop.localhost:21234', project, signal);
}

/**
 * `beside` puts content next to the empty root element, so the page shows something even if its
 * script fails to load.
 */
const app = (source: string, beside = '') =>
  `<head><title>Shop</title><link href="/theme.css" rel="stylesheet"></head>
   <body><div id="root"></div>${beside}<script type="module" src="${source}"></script></body>`;
const theme = { '/theme.css': 'p {}' };

it.each([
  [{ '/index.html': app('./a.js'), '/a.js': 'import"./b.js"', ...theme }],
  [
    {
      '/index.html': '/shop/start.html',
      '/shop/start.html': app('../a.js'),
      '/a.js': '',
      ...theme,
    },
  ],
  [{ '/index.html': app('https://elsewhere.example/a.js'), ...theme }],
  [{ '/index.html': 'https://accounts.example/' }],
  [{ '/index.html': '/', '/index.html+': '<p>Hello</p>' }],
  [{ '/index.html': '<p>Hello</p><!-- <script src="old.js"></script> --><noscript>x</noscript>' }],
])('has nothing against a page that a browser can show: %j', async (files) => {
  expect(await look(files)).toBeNull();
});

it.each([
  // Built for GitHub Pages.
  [app('/repo/a.js'), { '/a.js': '', ...theme }, /folder \/repo\/.* base: "\/"/],
  [
    `<base href="/repo/">${app('a.js')}`,
    { '/a.js': '', ...theme },
    /use \/repo\/a\.js\. .*\/repo\//,
  ],
  [app('/src/main.jsx'), { '/src/main.jsx': '<App />', ...theme }, /has to be built first/],
  [
    app('/main.js'),
    { '/main.js': "// Begins\nimport './a.css'", ...theme },
    /has to be built first/,
  ],
  // An app that answers whatever is asked with its page.
  [app('/lost.js'), { '*': app('/lost.js'), ...theme }, /use \/lost\.js\.$/],
])('refuses a page that stays empty: %s', async (page, files, reason) => {
  // `files` holds only what is served besides the page, and `reason` is matched against the
  // error's message.
  await expect(look({ '/index.html': page, ...files }, { vite: '8' })).rejects.toThrow(reason);
});

it.each([
  [{ '/index.html': app('/a.js', 'Hello'), ...theme }, 'lacks /a.js.'],
  [{ '/index.html': app('/a.js'), '/a.js': '' }, 'lacks /theme.css.'],
  [{ '/index.html': app('/a.js', '<script>render()</script>'), ...theme }, 'lacks /a.js.'],
  [
    { '/index.html': app('/a.js'), '/a.js': 'fetch("http://localhost:5000/api")', ...theme },
    'asks http://localhost:5000. ',
  ],
  [{ '/api/hello': '{}' }, 'no page at / (error 404)'],
  [{ '/index.html': 'Upgrade Required' }, 'no page at / (error 426)'],
  [{ '/index.html': 'https://shop.localhost:21234/' }, 'by http alone'],
  [{ '/index.html': '/' }, 'it always leads on, at last to http://shop.localhost:21234/.'],
  [
    { '/index.html': 'https://shop.example/', '/about': 'https://shop.example/about' },
    'All pages lead to https://shop.example,',
  ],
])('names what is missing, and lets the app go live: %j', async (files, missing) => {
  expect(await look(files)).toContain(missing);
});
