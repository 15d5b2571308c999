import { recordOf } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { findServer } from './find-server';
import { scriptsForRoot } from './monorepo-scripts';
import { type PackageManifest, packagesOf, readPackageManifest } from './package-manager';
import type { ProjectFiles } from './project-files';
import { lacksQwikServer } from './what-makes-app';

const NO_APP =
  'This project needs a "start" script in package.json that listens on PORT, or an index.html at its top or in "dist".';
/** By the generation of SvelteKit: the newest one refuses those before. */
const NODE_ADAPTERS: Record<string, string> = { 1: '^1', 2: '^5', 3: '^6' };

const NO_QWIK_SERVER =
  'This project has no server yet. Run “npm run qwik add express”, and write "start": "node server/entry.express" into the scripts of package.json.';
const NO_EXPO_PAGES =
  'This app is only for phones so far. To make pages of it for browsers, run “npx expo install react-dom react-native-web”.';
const tellBuild = (build: string) =>
  `To make the pages of this project, write "build": "${build}" into the scripts of package.json.`;

export const tellServer = (file: string) =>
  `This project has a server in ${file}. To make it the app, write "start": "node ${file}" into the scripts of package.json, and have it listen on the port that the variable PORT names.`;

const tellApp = (scripts: Record<string, string>) => {
  const lines = Object.entries(scripts).map(([name, script]) => `"${name}": "${script}"`);
  return `This project has several packages. To make one of them the app, write ${lines.join(' and ')} into the scripts of the package.json at its top.`;
};

/** How the server of a project in Python starts, which has no package.json to say it. */
async function pythonServer(files: ProjectFiles): Promise<string | null> {
  if (await files.has('manage.py')) return 'manage.py runserver $PORT';
  for (const name of await files.names('')) {
    if (!name.endsWith('.py')) continue;
    const text = (await files.read(name)) ?? '';
    const module = name.slice(0, -'.py'.length);
    if (/\bFlask\(/.test(text)) return `-m flask --app ${module} run --port $PORT`;
    const [, app] = /^(\w+) *= *FastAPI\(/m.exec(text) ?? [];
    if (app) return `-m uvicorn ${module}:${app} --port $PORT`;
  }
  return null;
}

async function tellPython(files: ProjectFiles): Promise<string | null> {
  const server = await pythonServer(files);
  if (!server) return null;
  const scripts = (await files.has('requirements.txt'))
    ? {
        build: 'python3 -m venv .venv && .venv/bin/pip install -r requirements.txt',
        start: `.venv/bin/python ${server}`,
      }
    : { start: `python3 ${server}` };
  return `To make the server of this project the app, add a file package.json with this text: ${JSON.stringify({ scripts })}`;
}

function tellAdapter({ dependencies, devDependencies }: PackageManifest): string {
  const kit = { ...recordOf(dependencies), ...recordOf(devDependencies) }['@sveltejs/kit'];
  const [generation = ''] = /\d+/.exec(String(kit)) ?? [];
  const version = NODE_ADAPTERS[generation] ?? 'latest';
  return `This project needs "@sveltejs/adapter-node": "${version}" in place of "@sveltejs/adapter-auto", in package.json and where it is imported.`;
}

/** For the author of a project that makes no app: what would make it one. */
export async function whatToWrite(files: ProjectFiles): Promise<string> {
  const [manifest, server] = await Promise.all([readPackageManifest(files), findServer(files)]);
  if (server) return tellServer(server);
  if (!manifest) return (await tellPython(files)) ?? NO_APP;
  const packages = packagesOf(manifest);
  if (packages.includes('@sveltejs/adapter-auto')) return tellAdapter(manifest);
  if (packages.includes('@11ty/eleventy')) return tellBuild('eleventy');
  if (packages.includes('expo') && !packages.includes('react-native-web')) return NO_EXPO_PAGES;
  const { build, ...scripts } = recordOf(manifest.scripts);
  const buildPages = scripts['docs:build'] ?? scripts['build-storybook'];
  if (!build && hasText(buildPages)) return tellBuild(buildPages);
  if (await lacksQwikServer(files)) return NO_QWIK_SERVER;
  const missing = await scriptsForRoot(files, manifest);
  return missing ? tellApp(missing) : NO_APP;
}
