/*
 * Runs `whatToWrite` on small in-memory projects and looks for a fragment of the advice it
 * returns. The first table gives each project a `package.json`, with variations such as framework
 * packages, workspaces and a lone Node server. The second has projects without one, so the same
 * scripts come back as the JSON text of a new file.
 */
import { expect, it } from 'vitest';
import { filesOf } from './project-files-fixture';
import { whatToWrite } from './what-to-write';

const web = (scripts: object) => ({ 'apps/web/package.json': { name: 'web', scripts } });
/**
 * pnpm reads its workspaces from this file, so it is given as YAML text, while npm and Yarn take
 * them from `workspaces` in the manifest.
 */
const packages = { 'pnpm-workspace.yaml': "packages:\n  - 'apps/*'\n" };
const npm = { workspaces: ['apps/*'] };
/**
 * Differs from `npm` in `packageManager` alone, which turns the expected commands into `yarn
 * workspace web build` and the like.
 */
const yarn = { ...npm, packageManager: 'yarn@4.9.1' };

it.each([
  [
    { devDependencies: { '@sveltejs/adapter-auto': '^7.0.1', '@sveltejs/kit': '^2.63.0' } },
    {},
    '"@sveltejs/adapter-node": "^5"',
  ],
  [{ dependencies: { '@11ty/eleventy': '1' } }, {}, '"build": "eleventy"'],
  [{ scripts: { 'docs:build': 'vitepress build' } }, {}, '"build": "vitepress build"'],
  [{ scripts: { 'build-storybook': 'storybook build' } }, {}, '"build": "storybook build"'],
  [{ devDependencies: { '@builder.io/qwik-city': '1' } }, {}, 'npm run qwik add express'],
  [{ dependencies: { expo: '1' } }, {}, 'npx expo install react-dom react-native-web'],
  [{}, { ...packages, ...web({ start: 'node .' }) }, '"start": "pnpm --filter web start"'],
  [
    npm,
    web({ build: 'next build', start: 'next start' }),
    '"build": "npm run build --workspaces --if-present" and "start": "npm start --workspace web"',
  ],
  [
    { scripts: { build: 'pnpm -r build' } },
    { ...packages, ...web({ build: 'vite build', start: 'vite' }) },
    '"build": "pnpm -r build && cp -r apps/web/dist ."',
  ],
  [
    { ...yarn, scripts: { build: 'turbo build' } },
    { ...web({ build: 'ng build' }), 'apps/web/build/index.html': '' },
    '"build": "turbo build && cp -r apps/web/build ."',
  ],
  [yarn, web({ build: 'x' }), '"build": "yarn workspace web build && cp -r apps/web/dist ."'],
  [
    npm,
    { 'apps/web/.output/server/index.mjs': '', ...web({}) },
    '"start": "cd apps/web && node .output/server/index.mjs"',
  ],
  [
    {},
    { 'index.html': '', 'chat.js': "require('ws'); server.on('connection', greet).listen(80)" },
    '"start": "node chat.js"',
  ],
  [npm, {}, 'a "start" script in package.json that listens on PORT'],
])('for %j with %j: %s', async (manifest, others, advice) => {
  // Strings are file contents as they stand, so `''` is an empty file that exists. Objects, such
  // as manifests, become JSON text.
  const files = Object.entries({ 'package.json': manifest, ...others }).map(([path, content]) => [
    path,
    typeof content === 'string' ? content : JSON.stringify(content),
  ]);
  expect(await whatToWrite(filesOf(Object.fromEntries(files)))).toContain(advice);
});

// The fragments have no space after the colon, as `JSON.stringify` writes none. With a manifest,
// the advice reads `"start": "…"` instead.
it.each([
  [{ 'manage.py': '' }, '"start":"python3 manage.py runserver $PORT"'],
  [
    { 'app.py': 'app = Flask(__name__)', 'requirements.txt': 'flask' },
    '"start":".venv/bin/python -m flask --app app run --port $PORT"',
  ],
  [{ 'main.py': 'api = FastAPI()' }, '-m uvicorn main:api --port $PORT'],
  [{ 'notes.py': 'print(1)' }, 'a "start" script in package.json'],
])('tells how the server in Python starts of %j', async (files, advice) => {
  expect(await whatToWrite(filesOf(files))).toContain(advice);
});
