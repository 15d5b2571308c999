import { dirname } from 'node:path';
import { getRecordOrEmptyObject } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { isQwikProjectWithoutServer } from './find-app';
import {
  findAnyServerInTopFolder,
  findApplicationServer,
  findServerOrServerlessFunction,
  type ProjectServer,
} from './find-server';
import { getFilesInSubfolder } from './monorepo-packages';
import { suggestScriptsForMonorepo } from './monorepo-scripts';
import {
  getDependencyNames,
  type PackageManager,
  type PackageManifest,
  readPackageManifest,
} from './package-manager';
import { choosePackageManager } from './project-commands';
import type { ProjectFiles } from './project-files';
import { getServerStartCommands } from './server-start';

const NO_APP =
  'To publish this project, add a "start" script to package.json that starts a server on the port in the variable PORT, or create an index.html in the top folder or in "dist".';
/** The version of "@sveltejs/adapter-node" that supports each major version of SvelteKit. */
const NODE_ADAPTERS: Record<string, string> = { 1: '^1', 2: '^5', 3: '^6' };

/**
 * Returns the instructions for a Qwik project without a server. Without `--skipConfirmation`, Qwik's command-line tool
 * would ask for confirmation, which requires a terminal.
 */
const explainQwikServer = (manager: PackageManager) =>
  `This project has no server yet. Run “${manager} install”, then “${manager} run qwik add express -- --skipConfirmation=true”, and add "start": "node server/entry.express" to the scripts in package.json.`;
const NO_HYDROGEN_SERVER =
  'To publish this project, change three files. In package.json, add "start": "vite preview --host $HOST --port $PORT" to the scripts. In the Vite configuration, replace oxygen() with oxygen({ env: process.env }), so that the app can read its environment variables. In .env.example, list the names of the variables in .env, such as “SESSION_SECRET=”. Vostrel asks for their values when you publish again.';
const NO_EXPO_PAGES =
  'This app only runs on phones so far. To publish it as a website, run “npx expo install react-dom react-native-web”.';
const explainBuildScript = (build: string) =>
  `To publish this project, add "build": "${build}" to the scripts in package.json.`;

type Scripts = Record<string, string>;

const formatScripts = (scripts: Scripts) =>
  Object.entries(scripts)
    .map(([name, script]) => `"${name}": "${script}"`)
    .join(' and ');

const explainShowingPages = (folder: string) =>
  `answer “/” with the index.html that the build creates in ${folder}`;

/** Returns the instruction to add scripts and packages to package.json, or to create this file if there is none. */
function explainScripts(manifest: PackageManifest | null, scripts: Scripts, packages = {}): string {
  const hasPackages = Object.keys(packages).length > 0;
  if (!manifest) {
    const text = { scripts, ...(hasPackages && { dependencies: packages }) };
    return `create a file package.json with this content: ${JSON.stringify(text)}`;
  }
  const more = hasPackages ? `, and ${formatScripts(packages)} to its dependencies` : '';
  return `add ${formatScripts(scripts)} to the scripts in package.json${more}`;
}

/**
 * Finds a subfolder that contains a separate frontend, such as "client". Returns it with the command that builds the
 * frontend.
 */
async function findInnerPages(
  files: ProjectFiles,
): Promise<{ folder: string; build: string } | null> {
  for (const folder of await files.names('')) {
    const inner = getFilesInSubfolder(files, folder);
    if (folder.includes('.') || !(await inner.has('index.html'))) continue;
    const { build } = getRecordOrEmptyObject((await readPackageManifest(inner))?.scripts);
    if (!hasText(build)) continue;
    return { folder, build: `npm install --prefix ${folder} && npm run build --prefix ${folder}` };
  }
  return null;
}

/**
 * Returns instructions for publishing a project that contains a server, but no script that starts it. `hasBuiltPages`
 * means that the build creates pages, which the server has to deliver.
 */
export async function explainHowToPublishServer(
  files: ProjectFiles,
  { file, language }: ProjectServer,
  hasBuiltPages = false,
): Promise<string> {
  if (language === 'function') {
    return `Vostrel can’t run serverless functions such as ${file}. To publish this project, add a server that runs these functions and serves the pages. The server must listen on the port in the environment variable PORT. Then add a "start" script to package.json that starts the server.`;
  }
  const [manifest, hasPage] = await Promise.all([
    readPackageManifest(files),
    hasBuiltPages || files.has('index.html'),
  ]);
  const server = await getServerStartCommands(files, { file, language });
  // PHP servers deliver static pages automatically. For servers in other languages, the returned instructions tell the
  // user to add code that delivers static pages.
  const isPhp = language === 'php';
  // If no pages have been found so far, looks for a subfolder that contains a separate frontend, such as "client".
  const innerPages = hasPage || isPhp ? null : await findInnerPages(files);

  const { build: projectBuild } = getRecordOrEmptyObject(manifest?.scripts);
  const folder = isPhp ? '.' : dirname(file);
  const scripts: Scripts = {};
  if (server.build || innerPages) {
    const buildSteps = [projectBuild ?? innerPages?.build, server.build].filter(hasText);
    scripts.build = buildSteps.join(' && ');
  }
  scripts.start = folder === '.' ? server.start : `cd ${folder} && ${server.start}`;

  const requirements: string[] = [];
  if (!server.isGivenPort) requirements.push('listen on the port in the variable PORT');
  if (hasPage && !isPhp) {
    const page = hasText(projectBuild) ? 'the index.html that the build creates' : 'index.html';
    requirements.push(`answer “/” with ${page}`);
  }
  if (innerPages) requirements.push(explainShowingPages(innerPages.folder));
  const serverChanges =
    requirements.length > 0 ? `, and have the server ${requirements.join(' and ')}` : '';
  return `This project has a server in ${file}. To publish it, ${explainScripts(manifest, scripts, server.packages)}${serverChanges}.`;
}

function explainAdapter({ dependencies, devDependencies }: PackageManifest): string {
  const kit = {
    ...getRecordOrEmptyObject(dependencies),
    ...getRecordOrEmptyObject(devDependencies),
  }['@sveltejs/kit'];
  const [generation = ''] = /\d+/.exec(String(kit)) ?? [];
  const version = NODE_ADAPTERS[generation] ?? 'latest';
  return `To publish this project, use @sveltejs/adapter-node instead of @sveltejs/adapter-auto. In package.json, replace the old package with "@sveltejs/adapter-node": "${version}". In the Svelte configuration, import the new package.`;
}

async function explainWithoutPages(files: ProjectFiles): Promise<string> {
  const server =
    (await findAnyServerInTopFolder(files)) ?? (await findServerOrServerlessFunction(files));
  if (server) return explainHowToPublishServer(files, server);
  const inner = await findInnerPages(files);
  if (!inner) return NO_APP;
  const scripts = { build: `${inner.build} && cp -r ${inner.folder}/dist .` };
  return `To publish this project, ${explainScripts(await readPackageManifest(files), scripts)}.`;
}

/** Returns instructions for the author of a project that can't be published yet: what to change so that it can. */
export async function explainHowToPublish(files: ProjectFiles): Promise<string> {
  const [manifest, server] = await Promise.all([
    readPackageManifest(files),
    findApplicationServer(files),
  ]);
  if (server) return explainHowToPublishServer(files, server);
  if (!manifest) return explainWithoutPages(files);
  const packages = getDependencyNames(manifest);
  if (packages.includes('@sveltejs/adapter-auto')) return explainAdapter(manifest);
  if (packages.includes('@shopify/mini-oxygen')) return NO_HYDROGEN_SERVER;
  if (packages.includes('@11ty/eleventy')) return explainBuildScript('eleventy');
  if (packages.includes('expo') && !packages.includes('react-native-web')) return NO_EXPO_PAGES;
  const { build, ...scripts } = getRecordOrEmptyObject(manifest.scripts);
  const buildPages = scripts['docs:build'] ?? scripts['build-storybook'];
  if (!build && hasText(buildPages)) return explainBuildScript(buildPages);
  if (await isQwikProjectWithoutServer(files))
    return explainQwikServer(await choosePackageManager(files, manifest));
  const advice = await suggestScriptsForMonorepo(files, manifest);
  if (!advice) return explainWithoutPages(files);
  const duty = advice.pages ? `, and have it ${explainShowingPages(advice.pages)}` : '';
  return `This project has several packages. To publish one of them, add ${formatScripts(advice.scripts)} to the scripts in the top folder’s package.json${duty}.`;
}
