/*
 * Finds the advice that fits a project that makes no app yet, and words it as text for its author.
 * `whatToWrite` tries the cases in a fixed order: a server that is found at once, then frameworks
 * known by their packages, then a build script under another name, then workspaces. What is left
 * goes to `tellOnlyServer`, which searches more widely and ends with `NO_APP`. Smaller functions
 * return parts of sentences, so their wording has to fit the text that their callers put around
 * them.
 */
import { dirname } from 'node:path';
import { recordOf } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { findAnyServer, findOnlyServer, findServer, type ProjectServer } from './find-server';
import { howServerStarts } from './how-server-starts';
import { adviseRoot } from './monorepo-scripts';
import {
  type PackageManager,
  type PackageManifest,
  packagesOf,
  readPackageManifest,
} from './package-manager';
import { chosenManager } from './project-commands';
import type { ProjectFiles } from './project-files';
import { within } from './project-parts';
import { lacksQwikServer } from './what-makes-app';

const NO_APP =
  'This project needs a "start" script in package.json that listens on PORT, or an index.html at its top or in "dist".';
/** By the generation of SvelteKit: the newest one refuses those before. */
const NODE_ADAPTERS: Record<string, string> = { 1: '^1', 2: '^5', 3: '^6' };

/** Its own program asks for a terminal unless it is told to go on. */
const tellQwikServer = (manager: PackageManager) =>
  `This project has no server yet. Run “${manager} install”, then “${manager} run qwik add express -- --skipConfirmation=true”, and write "start": "node server/entry.express" into the scripts of package.json.`;
/** The server that it brings reads no values but those that its settings hand on. */
const NO_HYDROGEN_SERVER =
  'To make this project the app, write "start": "vite preview --host $HOST --port $PORT" into the scripts of package.json, oxygen({ env: process.env }) in place of oxygen() into the configuration of Vite, and the names of the values in the file .env, such as “SESSION_SECRET=”, into the file .env.example. The next publish then asks for them.';
const NO_EXPO_PAGES =
  'This app is only for phones so far. To make pages of it for browsers, run “npx expo install react-dom react-native-web”.';
const tellBuild = (build: string) =>
  `To make the pages of this project, write "build": "${build}" into the scripts of package.json.`;

type Scripts = Record<string, string>;

/**
 * Also used for dependencies, since names with versions have the same shape: `{ tsx: '^4' }`
 * becomes `"tsx": "^4"`.
 */
const linesOf = (scripts: Scripts) =>
  Object.entries(scripts)
    .map(([name, script]) => `"${name}": "${script}"`)
    .join(' and ');

/**
 * Starts with a bare verb, because callers put “have the server” or “have it” before it.
 */
const showPages = (folder: string) =>
  `answer “/” with the index.html that the build leaves in ${folder}`;

/** Its words differ where there is no package.json yet. */
function tellScripts(manifest: PackageManifest | null, scripts: Scripts, packages = {}): string {
  const hasPackages = Object.keys(packages).length > 0;
  if (!manifest) {
    // Spreading `false` adds nothing, so the text has no `dependencies` key unless there are
    // packages to list.
    const text = { scripts, ...(hasPackages && { dependencies: packages }) };
    return `add a file package.json with this text: ${JSON.stringify(text)}`;
  }
  const more = hasPackages ? `, and ${linesOf(packages)} into its dependencies` : '';
  return `write ${linesOf(scripts)} into the scripts of package.json${more}`;
}

/** How pages are built that have a folder of their own in the project, such as "client". */
async function innerPages(files: ProjectFiles): Promise<{ folder: string; build: string } | null> {
  // The first folder that has both a page and a build script wins, in the order in which `names`
  // lists them.
  for (const folder of await files.names('')) {
    const inner = within(files, folder);
    // A dot in the name marks a file or a hidden folder, which are both passed over.
    if (folder.includes('.') || !(await inner.has('index.html'))) continue;
    const { build } = recordOf((await readPackageManifest(inner))?.scripts);
    if (!hasText(build)) continue;
    // `--prefix` lets both commands run from the project's top folder, where the suggested script
    // will stand. For "client" this is `npm install --prefix client && npm run build --prefix
    // client`.
    return { folder, build: `npm install --prefix ${folder} && npm run build --prefix ${folder}` };
  }
  return null;
}

/** What would make a server of the project the app. The pages may be there once they are built. */
export async function tellServer(
  files: ProjectFiles,
  { file, language }: ProjectServer,
  hasBuiltPages = false,
): Promise<string> {
  // Has to come first: functions have no start command, and the return also narrows `language` to
  // the ones that can be started.
  if (language === 'function') {
    return `This project has functions for another host, such as ${file}. To make them work here, add a server that answers with them and with the pages on the port that the variable PORT names, and a "start" script to package.json that starts it.`;
  }
  const [manifest, hasPage] = await Promise.all([
    readPackageManifest(files),
    hasBuiltPages || files.has('index.html'),
  ]);
  const { start, build, isGivenPort, packages } = await howServerStarts(files, { file, language });
  const isPhp = language === 'php';
  // The PHP command names `public` from the project's top folder. After `cd public`, its `-t
  // public` would point to `public/public`.
  const folder = isPhp ? '.' : dirname(file);
  const { build: before } = recordOf(manifest?.scripts);
  const inner = hasPage || isPhp ? null : await innerPages(files);
  // The project's own build script takes precedence over that of an inner folder, and the server's
  // preparation follows. With `vite build` and a Python server, the result is `vite build &&
  // python3 -m venv .venv && …`.
  const builds = [before ?? inner?.build, build].filter(hasText);
  // An existing build script isn't repeated if neither the server nor an inner folder needs a
  // build. As `start` runs from the top, `server/index.js` gives `cd server && node index.js`.
  const scripts = {
    ...((build || inner) && { build: builds.join(' && ') }),
    start: folder === '.' ? start : `cd ${folder} && ${start}`,
  };
  const page = hasText(before) ? 'the index.html that the build leaves' : 'index.html';
  // What the commands can't do, so the author has to change the server's code. The two duties
  // about pages exclude each other, because `inner` is null when `hasPage` is true.
  const duties = [
    !isGivenPort && 'listen on the port that the variable PORT names',
    hasPage && !isPhp && `answer “/” with ${page}`,
    inner && showPages(inner.folder),
  ].filter(Boolean);
  const duty = duties.length > 0 ? `, and have the server ${duties.join(' and ')}` : '';
  return `This project has a server in ${file}. To make it the app, ${tellScripts(manifest, scripts, packages)}${duty}.`;
}

function tellAdapter({ dependencies, devDependencies }: PackageManifest): string {
  const kit = { ...recordOf(dependencies), ...recordOf(devDependencies) }['@sveltejs/kit'];
  // Takes the first number in the version range: `^2.63.0` gives 2, and so the adapter `^5`. A
  // range without digits, such as `next`, gives an empty string and falls through to `latest`.
  const [generation = ''] = /\d+/.exec(String(kit)) ?? [];
  const version = NODE_ADAPTERS[generation] ?? 'latest';
  return `This project needs "@sveltejs/adapter-node": "${version}" in place of "@sveltejs/adapter-auto", in package.json and where it is imported.`;
}

/** Of a project without pages at its top. */
async function tellOnlyServer(files: ProjectFiles): Promise<string> {
  const server = (await findOnlyServer(files)) ?? (await findAnyServer(files));
  if (server) return tellServer(files, server);
  const inner = await innerPages(files);
  if (!inner) return NO_APP;
  // Copies the pages to `dist` at the top, one of the places where an `index.html` makes the
  // project an app.
  const scripts = { build: `${inner.build} && cp -r ${inner.folder}/dist .` };
  return `To make the pages of this project, ${tellScripts(await readPackageManifest(files), scripts)}.`;
}

/** For the author of a project that makes no app: what would make it one. */
export async function whatToWrite(files: ProjectFiles): Promise<string> {
  const [manifest, server] = await Promise.all([readPackageManifest(files), findServer(files)]);
  // A server comes before the checks of packages, so its advice wins even in a project that also
  // uses one of these frameworks.
  if (server) return tellServer(files, server);
  // The checks below need a manifest. `tellOnlyServer` doesn't, because `tellScripts` can suggest
  // a whole new file.
  if (!manifest) return tellOnlyServer(files);
  const packages = packagesOf(manifest);
  if (packages.includes('@sveltejs/adapter-auto')) return tellAdapter(manifest);
  if (packages.includes('@shopify/mini-oxygen')) return NO_HYDROGEN_SERVER;
  if (packages.includes('@11ty/eleventy')) return tellBuild('eleventy');
  if (packages.includes('expo') && !packages.includes('react-native-web')) return NO_EXPO_PAGES;
  const { build, ...scripts } = recordOf(manifest.scripts);
  const buildPages = scripts['docs:build'] ?? scripts['build-storybook'];
  // Suggests the command itself under the name `build`, and only where that name is free.
  // `docs:build` wins over `build-storybook` if both exist.
  if (!build && hasText(buildPages)) return tellBuild(buildPages);
  if (await lacksQwikServer(files)) return tellQwikServer(await chosenManager(files, manifest));
  const advice = await adviseRoot(files, manifest);
  if (!advice) return tellOnlyServer(files);
  // `pages` names a folder whose pages the chosen package has to serve itself, which the scripts
  // alone don't achieve.
  const duty = advice.pages ? `, and have it ${showPages(advice.pages)}` : '';
  return `This project has several packages. To make one of them the app, write ${linesOf(advice.scripts)} into the scripts of the package.json at its top${duty}.`;
}
