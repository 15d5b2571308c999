/*
 * Checks the advice that authors get when their project can't be published yet. Each case
 * describes a project as a few files in memory and names a part of the text that the advice must
 * contain. The first table varies package.json and monorepo layouts, and the second covers servers
 * and pages that are mostly found without a package.json. The last one passes a server in a
 * subfolder directly, so that it tests the advice without the search for a server.
 */
import { expect, it } from 'vitest';
import { createProjectFiles } from './project-files-fixture';
import { explainHowToPublish, explainHowToPublishServer } from './publishing-instructions';

/**
 * The folder and the package name matter separately: commands such as "npm start --workspace web"
 * use the name, while "cp -r apps/web/dist ." uses the folder.
 */
const web = (scripts: object) => ({ 'apps/web/package.json': { name: 'web', scripts } });
/**
 * A second package that can be started, for cases in which the advice has to choose between two.
 */
const docs = { 'apps/docs/package.json': { name: 'docs', scripts: { start: 'next start' } } };
/**
 * The presence of pnpm-workspace.yaml is enough to make pnpm the package manager, so these cases
 * need no lock file.
 */
const packages = { 'pnpm-workspace.yaml': "packages:\n  - 'apps/*'\n" };
const npm = { workspaces: ['apps/*'] };
/**
 * The `packageManager` field makes the advice use yarn commands, although the workspaces are the
 * same as for npm.
 */
const yarn = { ...npm, packageManager: 'yarn@4.9.1' };

// For SvelteKit, the first number in "^2.63.0" is 2, which selects version "^5" of the Node
// adapter. In the monorepo cases, an existing build script in the top folder is kept and extended:
// "turbo build" becomes "turbo build && cp -r apps/web/build .". The folder there is "build"
// instead of "dist" because the project already contains apps/web/build/index.html.
it.each([
  [
    { devDependencies: { '@sveltejs/adapter-auto': '^7.0.1', '@sveltejs/kit': '^2.63.0' } },
    {},
    '"@sveltejs/adapter-node": "^5"',
  ],
  [{ dependencies: { '@11ty/eleventy': '1' } }, {}, '"build": "eleventy"'],
  [{ scripts: { 'docs:build': 'vitepress build' } }, {}, '"build": "vitepress build"'],
  [{ scripts: { 'build-storybook': 'storybook build' } }, {}, '"build": "storybook build"'],
  [
    { devDependencies: { '@builder.io/qwik-city': '1' } },
    {},
    'npm run qwik add express -- --skipConfirmation=true',
  ],
  [
    {
      devDependencies: { '@shopify/mini-oxygen': '4' },
      scripts: { build: 'shopify hydrogen build' },
    },
    { 'server.ts': 'export default { async fetch(request) { return new Response() } }' },
    '"start": "vite preview --host $HOST --port $PORT"',
  ],
  [{ dependencies: { expo: '1' } }, {}, 'npx expo install react-dom react-native-web'],
  [{}, { ...packages, ...web({ start: 'node .' }) }, '"start": "pnpm --filter web start"'],
  [
    npm,
    web({ build: 'next build', start: 'next start' }),
    '"build": "npm run build --workspaces --if-present" and "start": "npm start --workspace web"',
  ],
  [
    npm,
    {
      'apps/api/package.json': { name: 'api', scripts: { start: 'node .' } },
      ...web({ build: 'vite build' }),
      'apps/web/index.html': '',
    },
    '"build": "npm run build --workspaces --if-present" and "start": "npm start --workspace api" to the scripts in the top folder’s package.json, and have it answer “/” with the index.html that the build creates in apps/web.',
  ],
  [npm, { ...docs, ...web({ start: 'next start' }) }, '"start": "npm start --workspace web"'],
  [
    npm,
    { ...docs, ...web({ build: 'vite build' }), 'apps/web/index.html': '' },
    '&& cp -r apps/web/dist ."',
  ],
  [npm, { ...docs, ...web({ build: 'tsc' }) }, '"start": "npm start --workspace docs"'],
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
  [
    npm,
    {},
    'add a "start" script to package.json that starts a server on the port in the variable PORT',
  ],
])(
  'for package.json %j and the other files %j, the instructions contain: %s',
  async (manifest, others, advice) => {
    // Strings are file contents as they stand, while objects such as manifests become JSON text.
    // An entry in `others` with the path "package.json" would replace the manifest.
    const files = Object.entries({ 'package.json': manifest, ...others }).map(([path, content]) => [
      path,
      typeof content === 'string' ? content : JSON.stringify(content),
    ]);
    expect(await explainHowToPublish(createProjectFiles(Object.fromEntries(files)))).toContain(
      advice,
    );
  },
);

/**
 * The variable is called "api" so that the expected command has to contain "main:api", with the
 * name taken from the code.
 */
const FASTAPI = "api = FastAPI()\n@api.get('/guests')";
/**
 * The port is fixed in the code, so the advice must also ask for a server that listens on PORT.
 */
const EXPRESS = "import express from 'express'; app.get('/guests', list); app.listen(80)";

// Without a package.json, the advice prints a whole file as compact JSON, as in "start":"ruby
// app.rb". With one, it names single entries with a space after the colon, as the last case shows.
// Where the start command passes the port, as for uvicorn, the advice doesn't ask for a change to
// the port. An index.html next to a Python or Node server adds the request to answer “/” with it.
it.each([
  [{ 'manage.py': '' }, '"start":"python3 manage.py runserver $PORT"'],
  [
    { 'app.py': 'app = Flask(__name__)', 'requirements.txt': 'flask' },
    '"start":".venv/bin/python -m flask --app app run --port $PORT"',
  ],
  [{ 'main.py': 'api = FastAPI()' }, '-m uvicorn main:api --port $PORT'],
  [
    { 'app.py': "app = Flask(__name__)\nif __name__ == '__main__':\n  make_tables()\n  app.run()" },
    '"start":".venv/bin/python app.py"}}, and have the server listen on the port in the variable PORT.',
  ],
  [
    {
      'bot.py': "from keep_alive import keep_alive\nkeep_alive()\nclient.run(os.environ['TOKEN'])",
      'keep_alive.py':
        "app = Flask('')\n\ndef run():\n  app.run(port=8080)\n\ndef keep_alive():\n  Thread(target=run).start()",
      'requirements.txt': 'discord.py',
    },
    '-r requirements.txt flask","start":".venv/bin/python bot.py"}}, and have the server listen on',
  ],
  [
    { 'main.ts': "Deno.serve({ port: Number(Deno.env.get('PORT')) }, answer)" },
    '{"scripts":{"start":"deno run -A main.ts"}}.',
  ],
  [{ 'notes.py': 'print(1)' }, 'add a "start" script to package.json'],
  [{ 'app.py': 'import streamlit as st' }, 'streamlit run app.py --server.port $PORT'],
  [{ 'app.rb': "require 'sinatra'" }, '"start":"ruby app.rb -o $HOST -p $PORT"'],
  [
    { 'web/index.html': '', 'web/package.json': '{"scripts":{"build":"vite build"}}' },
    'npm run build --prefix web && cp -r web/dist ."}}.',
  ],
  [{ 'index.php': '<?php' }, '{"scripts":{"start":"php -S $HOST:$PORT"}}.'],
  [
    { 'index.html': '', 'main.py': FASTAPI },
    'pip install fastapi uvicorn","start":".venv/bin/python -m uvicorn main:api --port $PORT"}}, and have the server answer “/” with index.html.',
  ],
  [
    { 'index.html': '', 'server.ts': EXPRESS },
    '{"scripts":{"start":"tsx server.ts"},"dependencies":{"tsx":"^4"}}, and have the server listen on the port in the variable PORT and answer “/” with index.html.',
  ],
  [
    { 'server.ts': EXPRESS, 'package.json': '{}' },
    'add "start": "tsx server.ts" to the scripts in package.json, and "tsx": "^4" to its dependencies',
  ],
])('explains how to publish a project with the files %j', async (files, advice) => {
  expect(await explainHowToPublish(createProjectFiles(files as Record<string, string>))).toContain(
    advice,
  );
});

// The build runs in the top folder, but the server starts in its own folder. So api/main.py is
// installed with "-r api/requirements.txt" and started with "../.venv/bin/python" after "cd api".
// In the second case, the existing "vite build" comes before the installation of the server's
// packages. In the third, the build comes from the frontend in "web", which the server must then
// deliver.
it.each([
  [
    { 'api/main.py': FASTAPI, 'api/requirements.txt': '' },
    'api/main.py',
    [
      'pip install -r api/requirements.txt fastapi uvicorn',
      'cd api && ../.venv/bin/python -m uvicorn main:api',
    ],
  ],
  [
    {
      'server/src/main.js': '',
      'server/src/package.json': '{}',
      'package.json': '{"scripts":{"build":"vite build"}}',
    },
    'server/src/main.js',
    [
      '"build": "vite build && npm install --prefix server/src"',
      '"start": "cd server/src && node main.js"',
    ],
  ],
  [
    {
      'web/index.html': '',
      'web/package.json': '{"scripts":{"build":"vite build"}}',
      'api/index.js': '',
    },
    'api/index.js',
    [
      '"build":"npm install --prefix web && npm run build --prefix web","start":"cd api && node index.js"',
      'answer “/” with the index.html that the build creates in web.',
    ],
  ],
])(
  'the publishing instructions explain how to start a server in a subfolder: %j',
  async (files, file, advice) => {
    // The files in this table end in ".py" or ".js", so two languages are enough.
    const language = file.endsWith('.py') ? 'python' : 'node';
    const told = await explainHowToPublishServer(
      createProjectFiles(files as Record<string, string>),
      {
        file,
        language,
      },
    );
    // Checks the parts one by one, because other text can stand between them.
    for (const part of advice) expect(told).toContain(part);
  },
);
