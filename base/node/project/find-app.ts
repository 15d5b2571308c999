import { join } from 'node:path';
import { getRecordOrEmptyObject } from '../../common/is-record';
import { findApplicationServer } from './find-server';
import { getDependencyNames, readPackageManifest } from './package-manager';
import { isDevOrPreviewServerScript } from './preview-scripts';
import { readProjectCommands } from './project-commands';
import type { ProjectFiles } from './project-files';

/** What a published app consists of: the server that `script` starts, or the static pages in the folder `pages`. */
export type App = { script: string } | { pages: string };

/**
 * Files that show that a build has created a server. If `madeBy` is set, other tools may create a file with the same
 * name, so the file counts only if the project depends on the package in `madeBy`. An asterisk matches any folder
 * name.
 */
const SERVERS = [
  { file: '.output/server/index.mjs' },
  { file: 'build/index.js', madeBy: '@sveltejs/adapter-node' },
  { file: 'dist/server/entry.mjs', madeBy: '@astrojs/node' },
  { file: 'dist/*/server/server.mjs', madeBy: '@angular/ssr' },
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
 * All folders in which builds create pages. Some, such as `public`, usually contain other files too, so only files
 * written by the build are considered.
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
 * Folders that may contain either the app or other pages, such as documentation. Searched only if the project's
 * index.html has no title that identifies the app.
 */
const FALLBACK_FOLDERS = ['dist/*'];
const COMMITTED_PAGE_FOLDERS = [...PAGE_FOLDERS, ''];

async function expandPattern(files: ProjectFiles, pattern: string): Promise<string[]> {
  const [prefix = '', suffix] = pattern.split('*');
  if (suffix === undefined) return [pattern];
  const names = await files.names(prefix);
  return names.filter((name) => !name.includes('.')).map((name) => prefix + name + suffix);
}

/**
 * Returns the server that the project's build has created. If there is none, returns a folder with static pages, or
 * null if the project has no such folder either.
 */
export async function findAppServerOrStaticPages(
  projectFiles: ProjectFiles,
  pageFolders: readonly string[] = PAGE_FOLDERS,
): Promise<App | null> {
  const packages = getDependencyNames(await readPackageManifest(projectFiles));
  for (const { file, madeBy, script } of SERVERS) {
    if (madeBy && !packages.includes(madeBy)) continue;
    for (const server of await expandPattern(projectFiles, file)) {
      if (await projectFiles.has(server)) return { script: script ?? `node ${server}` };
    }
  }
  for (const folderPattern of pageFolders) {
    if (folderPattern === '') {
      // The `index.html` in the top folder can't be published if it is only a source file for Eleventy, or if it needs
      // a server.
      const isIncomplete =
        packages.includes('@11ty/eleventy') || (await findApplicationServer(projectFiles));
      if (isIncomplete) continue;
    }
    for (const pages of await expandPattern(projectFiles, folderPattern)) {
      // Skips pages in a `client` folder if there is also a `server` folder, because the pages may be incomplete
      // without the server.
      const server = pages.replace(/\/client$/, '/server');
      if (server !== pages && (await projectFiles.names(server)).length > 0) continue;
      if (await projectFiles.has(join(pages, 'index.html'))) return { pages };
    }
  }
  return null;
}

const titleOf = (page: string) => /<title>([^<]*)/i.exec(page)?.[1]?.trim();

/**
 * Finds a built page in a folder with an unusual name. With `title`, searches the top two levels of folders for a page
 * with this title. Without `title`, searches only top-level folders, because a page in a deeper folder, such as
 * `client/dist`, may not work without a server.
 */
async function findBuiltPage(
  files: ProjectFiles,
  builtFiles: ProjectFiles,
  title?: string,
): Promise<App | null> {
  const listFolders = async (parent: string) => {
    const names = await files.names(parent);
    return names
      .filter((name) => !name.includes('.') && name !== 'node_modules')
      .map((name) => join(parent, name));
  };
  const folders = await listFolders('');
  if (title) {
    const innerFolders = await Promise.all(folders.map(listFolders));
    folders.push(...innerFolders.flat());
  }
  for (const folder of folders) {
    const page = join(folder, 'index.html');
    if (!(await builtFiles.has(page))) continue;
    const hasTitle = !title || titleOf((await files.read(page)) ?? '') === title;
    if (hasTitle) return { pages: folder };
  }
  return null;
}

/** Finds the server or pages that the build has created. */
async function findAppInBuild(files: ProjectFiles, builtFiles: ProjectFiles): Promise<App | null> {
  const title = titleOf((await files.read('index.html')) ?? '');
  const usualApp = await findAppServerOrStaticPages(builtFiles, BUILT_PAGE_FOLDERS);
  if (usualApp) return usualApp;
  return title
    ? findBuiltPage(files, builtFiles, title)
    : findAppServerOrStaticPages(builtFiles, FALLBACK_FOLDERS);
}

/** Finds the server or the static pages to publish, after the project has been built. */
export async function findAppToPublish(
  projectFiles: ProjectFiles,
  filesWrittenByBuild: ProjectFiles,
  { keepNextDevCommand = false } = {},
): Promise<App | null> {
  const { start } = await readProjectCommands(projectFiles, { keepNextDevCommand });
  const scripts = getRecordOrEmptyObject((await readPackageManifest(projectFiles))?.scripts);
  // A start script that is only meant for previews is used only if the build has created no app.
  if (start !== null && !isDevOrPreviewServerScript(start, scripts)) return { script: start };

  const builtApp = await findAppInBuild(projectFiles, filesWrittenByBuild);
  if (builtApp) return builtApp;
  if (start !== null) return { script: start };
  const committedApp = await findAppServerOrStaticPages(projectFiles, COMMITTED_PAGE_FOLDERS);
  return committedApp ?? findBuiltPage(projectFiles, filesWrittenByBuild);
}

/**
 * Returns whether a project lacks the server that it needs. This is the case for new projects with SvelteKit or
 * Hydrogen, because users of these frameworks have to choose a server before they publish.
 */
const lacksServer = (packages: readonly string[]) =>
  packages.includes('@shopify/mini-oxygen') ||
  packages.filter((name) => /adapter/.test(name)).join() === '@sveltejs/adapter-auto';

/** Returns whether a Qwik project has no production server yet. New Qwik projects only have a development server. */
export async function isQwikProjectWithoutServer(files: ProjectFiles): Promise<boolean> {
  const manifest = await readPackageManifest(files);
  if (!getDependencyNames(manifest).includes('@builder.io/qwik-city')) return false;
  const { start } = await readProjectCommands(files);
  const isShown =
    start === null || isDevOrPreviewServerScript(start, getRecordOrEmptyObject(manifest?.scripts));
  return isShown && (await files.names('adapters')).length === 0;
}

/**
 * Returns whether a project can be published: "files" if its files show that it can, "build" if this is only known
 * after its build, or null if it can't.
 */
export async function findWhatMakesProjectPublishable(
  files: ProjectFiles,
): Promise<'files' | 'build' | null> {
  if (await isQwikProjectWithoutServer(files)) return null;
  const { start, build } = await readProjectCommands(files);
  if (start || (await findAppServerOrStaticPages(files, COMMITTED_PAGE_FOLDERS))) return 'files';
  return build && !lacksServer(getDependencyNames(await readPackageManifest(files)))
    ? 'build'
    : null;
}
