import { join } from 'node:path';
import { recordOrEmpty } from '../../common/is-record';
import { findServer } from './find-server';
import { getDependencyNames, readPackageManifest } from './package-manager';
import { isNextDevelopmentServer, isPreviewScript } from './preview-scripts';
import { readProjectCommands } from './project-commands';
import type { ProjectFiles } from './project-files';

/**
 * The source of a published app's responses: the server that `script` starts, or the static pages in the folder
 * `pages`.
 */
export type App = { script: string } | { pages: string };

/**
 * The servers that builds create. If other tools also create a file with this name, `madeBy` is the package that
 * makes it a server. An asterisk stands for any name.
 */
const SERVERS = [
  { file: '.output/server/index.mjs' },
  { file: 'build/index.js', madeBy: '@sveltejs/adapter-node' },
  { file: 'dist/server/entry.mjs', madeBy: '@astrojs/node' },
  { file: 'dist/*/server/server.mjs', madeBy: '@angular/ssr' },
  // The following files only handle requests, so another program has to listen for them.
  {
    file: 'dist/server/_expo/routes.json',
    madeBy: 'expo',
    script: 'expo serve --port $PORT',
  },
  {
    file: 'dist/server/server.js',
    madeBy: '@tanstack/react-start',
    script: 'vite preview --host $HOST --port $PORT',
  },
];
/** The folders in which builds usually create pages. */
const PAGE_FOLDERS = [
  'dist',
  'dist/*/browser',
  'build',
  'build/client',
  'out',
  '_site',
  '.output/public',
];
/**
 * The folders that are searched for pages that the build has created. Committed pages don't count in some of them,
 * such as `public`, because they usually belong to other pages or to a server.
 */
const BUILT_PAGE_FOLDERS = [
  ...PAGE_FOLDERS,
  'public',
  'www',
  'docs/.vitepress/dist',
  '.vitepress/dist',
  'docs/.vuepress/dist',
  'src/.vuepress/dist',
];
/**
 * The folders that are searched only if the project has no page with a title. If it has one, the built page with the
 * same title is the app, rather than the project's documentation, for example.
 */
const FALLBACK_FOLDERS = ['dist/*'];
const COMMITTED_PAGE_FOLDERS = [...PAGE_FOLDERS, ''];

async function expandPattern(files: ProjectFiles, place: string): Promise<string[]> {
  const [before = '', after] = place.split('*');
  if (after === undefined) return [place];
  const names = await files.names(before);
  return names.filter((name) => !name.includes('.')).map((name) => before + name + after);
}

/** Returns the first server or folder with pages that exists in the project, or null if there is none. */
export async function findFirstApp(
  files: ProjectFiles,
  places: readonly string[] = PAGE_FOLDERS,
): Promise<App | null> {
  const packages = getDependencyNames(await readPackageManifest(files));
  for (const { file, madeBy, script } of SERVERS) {
    if (madeBy && !packages.includes(madeBy)) continue;
    for (const server of await expandPattern(files, file)) {
      if (await files.has(server)) return { script: script ?? `node ${server}` };
    }
  }
  for (const place of places) {
    // The page in the top folder isn't the app itself if Eleventy builds the app from it, or if it needs a server.
    const isPart = async () => packages.includes('@11ty/eleventy') || (await findServer(files));
    if (place === '' && (await isPart())) continue;
    for (const pages of await expandPattern(files, place)) {
      // If the build has also created a server, the pages may be only a part of the app, as with React Router.
      const server = pages.replace(/\/client$/, '/server');
      if (server !== pages && (await files.names(server)).length > 0) continue;
      if (await files.has(join(pages, 'index.html'))) return { pages };
    }
  }
  return null;
}

const titleOf = (page: string) => /<title>([^<]*)/i.exec(page)?.[1]?.trim();

/**
 * Finds a page that the build has created in a folder with an unusual name. If a title is given, the page must have
 * the same one. Otherwise, only folders at the top level are searched, because pages further down may belong to a
 * server.
 */
async function findBuiltPage(
  files: ProjectFiles,
  built: ProjectFiles,
  title?: string,
): Promise<App | null> {
  const isFolder = (name: string) => !name.includes('.') && name !== 'node_modules';
  const outer = (await files.names('')).filter(isFolder);
  const inner = (title ? outer : []).map(async (folder) =>
    (await files.names(folder)).filter(isFolder).map((name) => join(folder, name)),
  );
  for (const pages of [...outer, ...(await Promise.all(inner)).flat()]) {
    const path = join(pages, 'index.html');
    if (!(await built.has(path))) continue;
    if (!title || titleOf((await files.read(path)) ?? '') === title) return { pages };
  }
  return null;
}

/**
 * Finds the app in a project that has been built. `built` contains only those of the project's files that the build
 * has written.
 */
export async function findApp(files: ProjectFiles, built: ProjectFiles): Promise<App | null> {
  const { start } = await readProjectCommands(files);
  const own = start === null ? null : { script: start };
  const scripts = recordOrEmpty((await readPackageManifest(files))?.scripts);
  if (own && !isPreviewScript(own.script, scripts)) return own;
  const title = titleOf((await files.read('index.html')) ?? '');
  const builtApp = await findFirstApp(built, BUILT_PAGE_FOLDERS);
  // Next.js also writes this file if it exports pages, which `next start` doesn't serve.
  const hasNextBuild = !builtApp && (await built.has('.next/BUILD_ID'));
  if (hasNextBuild && own && isNextDevelopmentServer(own.script, scripts)) {
    return { script: 'next start -H "$HOST"' };
  }
  const builtPages =
    builtApp ??
    (title
      ? await findBuiltPage(files, built, title)
      : await findFirstApp(built, FALLBACK_FOLDERS));
  return (
    builtPages ??
    own ??
    (await findFirstApp(files, COMMITTED_PAGE_FOLDERS)) ??
    findBuiltPage(files, built)
  );
}

/**
 * Returns whether a project still has no server, like new projects with SvelteKit or Hydrogen. Their authors have to
 * choose a server before they publish.
 */
const lacksServer = (packages: readonly string[]) =>
  packages.includes('@shopify/mini-oxygen') ||
  packages.filter((name) => /adapter/.test(name)).join() === '@sveltejs/adapter-auto';

/**
 * Returns whether a project still has no server, like new projects with Qwik. Their "start" script only serves the
 * project during development, and their build creates no pages.
 */
export async function lacksQwikServer(files: ProjectFiles): Promise<boolean> {
  const manifest = await readPackageManifest(files);
  if (!getDependencyNames(manifest).includes('@builder.io/qwik-city')) return false;
  const { start } = await readProjectCommands(files);
  const isShown = start === null || isPreviewScript(start, recordOrEmpty(manifest?.scripts));
  return isShown && (await files.names('adapters')).length === 0;
}

/**
 * Returns whether a project can be published: "files" if its files show that it can, "build" if this is only known
 * after its build, or null if it can't.
 */
export async function checkPublishability(files: ProjectFiles): Promise<'files' | 'build' | null> {
  if (await lacksQwikServer(files)) return null;
  const { start, build } = await readProjectCommands(files);
  if (start || (await findFirstApp(files, COMMITTED_PAGE_FOLDERS))) return 'files';
  return build && !lacksServer(getDependencyNames(await readPackageManifest(files)))
    ? 'build'
    : null;
}
