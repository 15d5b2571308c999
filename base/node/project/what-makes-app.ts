import { join } from 'node:path';
import { recordOf } from '../../common/is-record';
import { findServer } from './find-server';
import { packagesOf, readPackageManifest } from './package-manager';
import { readProjectCommands } from './project-commands';
import type { ProjectFiles } from './project-files';
import { isNextDevelopmentServer, showsBuild } from './shows-build';

/** What answers the visitors of a project: a program, or files. */
export type App = { script: string } | { pages: string };

/**
 * Servers that builds leave; where others write such a file, too, with the package that makes it one. The
 * star stands for a name.
 */
const SERVERS = [
  { file: '.output/server/index.mjs' },
  { file: 'build/index.js', madeBy: '@sveltejs/adapter-node' },
  { file: 'dist/server/entry.mjs', madeBy: '@astrojs/node' },
  { file: 'dist/*/server/server.mjs', madeBy: '@angular/ssr' },
  // These only answer requests, and leave it to others to listen.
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
/** Folders in which builds leave pages. */
const PAGES = ['dist', 'dist/*/browser', 'build', 'build/client', 'out', '_site', '.output/public'];
/** As it was committed, `public` has what goes along with pages, or with a server. */
const BUILT = [
  ...PAGES,
  'public',
  'www',
  'docs/.vitepress/dist',
  '.vitepress/dist',
  'docs/.vuepress/dist',
  'src/.vuepress/dist',
];
/** Where the project has no page of its own that tells this one from others, such as its handbook. */
const BUILT_ALONE = ['dist/*'];
const COMMITTED = [...PAGES, ''];

async function placesAt(files: ProjectFiles, place: string): Promise<string[]> {
  const [before = '', after] = place.split('*');
  if (after === undefined) return [place];
  const names = await files.names(before);
  return names.filter((name) => !name.includes('.')).map((name) => before + name + after);
}

/** The first of these that is there. */
export async function appAmong(
  files: ProjectFiles,
  places: readonly string[] = PAGES,
): Promise<App | null> {
  const packages = packagesOf(await readPackageManifest(files));
  for (const { file, madeBy, script } of SERVERS) {
    if (madeBy && !packages.includes(madeBy)) continue;
    for (const server of await placesAt(files, file)) {
      if (await files.has(server)) return { script: script ?? `node ${server}` };
    }
  }
  for (const place of places) {
    // Eleventy makes the page of it, or a server shows it.
    const isPart = async () => packages.includes('@11ty/eleventy') || (await findServer(files));
    if (place === '' && (await isPart())) continue;
    for (const pages of await placesAt(files, place)) {
      // They may be only a part of what the server beside them answers, as with React Router.
      const server = pages.replace(/\/client$/, '/server');
      if (server !== pages && (await files.names(server)).length > 0) continue;
      if (await files.has(join(pages, 'index.html'))) return { pages };
    }
  }
  return null;
}

const titleOf = (page: string) => /<title>([^<]*)/i.exec(page)?.[1]?.trim();

/**
 * A page that the build has made in a folder that only its own settings name. Without a title it has to lie
 * at the top: further in, a server may belong to it.
 */
async function finishedPage(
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

/** `built` has only those of the project's files that its build has written. */
export async function findApp(files: ProjectFiles, built: ProjectFiles): Promise<App | null> {
  const { start } = await readProjectCommands(files);
  const own = start === null ? null : { script: start };
  const scripts = recordOf((await readPackageManifest(files))?.scripts);
  if (own && !showsBuild(own.script, scripts)) return own;
  const title = titleOf((await files.read('index.html')) ?? '');
  const builtApp = await appAmong(built, BUILT);
  // Next.js also writes this file if it exports pages, which `next start` doesn't serve.
  const hasNextBuild = !builtApp && (await built.has('.next/BUILD_ID'));
  if (hasNextBuild && own && isNextDevelopmentServer(own.script, scripts)) {
    return { script: 'next start -H "$HOST"' };
  }
  const made =
    builtApp ??
    (title ? await finishedPage(files, built, title) : await appAmong(built, BUILT_ALONE));
  return made ?? own ?? (await appAmong(files, COMMITTED)) ?? finishedPage(files, built);
}

/** The starters of SvelteKit and Hydrogen leave the choice of a server to whoever publishes them. */
const lacksServer = (packages: readonly string[]) =>
  packages.includes('@shopify/mini-oxygen') ||
  packages.filter((name) => /adapter/.test(name)).join() === '@sveltejs/adapter-auto';

/** The starter of Qwik, too: its "start" shows the project while it is developed, and its build leaves no pages. */
export async function lacksQwikServer(files: ProjectFiles): Promise<boolean> {
  const manifest = await readPackageManifest(files);
  if (!packagesOf(manifest).includes('@builder.io/qwik-city')) return false;
  const { start } = await readProjectCommands(files);
  const isShown = start === null || showsBuild(start, recordOf(manifest?.scripts));
  return isShown && (await files.names('adapters')).length === 0;
}

/** Whether a project can be published: "build" where only its build can tell. */
export async function whatMakesApp(files: ProjectFiles): Promise<'files' | 'build' | null> {
  if (await lacksQwikServer(files)) return null;
  const { start, build } = await readProjectCommands(files);
  if (start || (await appAmong(files, COMMITTED))) return 'files';
  return build && !lacksServer(packagesOf(await readPackageManifest(files))) ? 'build' : null;
}
