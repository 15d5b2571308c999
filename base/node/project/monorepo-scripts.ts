import { recordOf } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import type { PackageManager, PackageManifest } from './package-manager';
import { chosenManager } from './project-commands';
import type { ProjectFiles } from './project-files';
import { type ProjectPart, projectParts } from './project-parts';
import { showsBuild } from './shows-build';
import { appAmong } from './what-makes-app';

const START: Record<PackageManager, (name: string) => string> = {
  npm: (name) => `npm start --workspace ${name}`,
  pnpm: (name) => `pnpm --filter ${name} start`,
  yarn: (name) => `yarn workspace ${name} start`,
  bun: (name) => `bun run --filter ${name} start`,
};
const BUILD: Record<PackageManager, (name: string) => string> = {
  npm: () => 'npm run build --workspaces --if-present',
  pnpm: () => 'pnpm -r build',
  yarn: (name) => `yarn workspace ${name} build`,
  bun: () => "bun run --filter '*' build",
};

const scriptsOf = (manifest: PackageManifest) => recordOf(manifest.scripts);

/** Whether they show mere pages depends on the project's settings. */
const MOSTLY_SERVERS = /\b(?:next start|react-router-serve)\b/;

function hasServer({ manifest }: ProjectPart): boolean {
  const { start, ...others } = scriptsOf(manifest);
  return hasText(start) && (MOSTLY_SERVERS.test(start) || !showsBuild(start, others));
}

async function showsPages(part: ProjectPart): Promise<boolean> {
  const { has } = part.files;
  return hasServer(part) || (await has('index.html')) || (await has('src/index.html'));
}

/** By custom the handbook lies in "docs": that is the app only where there is no other one. */
async function withoutHandbook(parts: ProjectPart[]): Promise<ProjectPart[]> {
  const others = parts.filter(({ folder }) => !/(?:^|\/)docs$/.test(folder));
  return (await Promise.all(others.map(showsPages))).includes(true) ? others : parts;
}

/** What the root of a monorepo has to say, so that one of its packages is the app. */
interface RootAdvice {
  scripts: Record<string, string>;
  /** Where another package has the pages, which the app has to show as well. */
  pages?: string;
}

const isBuilt = ({ manifest }: ProjectPart) => hasText(scriptsOf(manifest).build);

async function pagesBeside(server: ProjectPart, parts: ProjectPart[]): Promise<ProjectPart | null> {
  if (MOSTLY_SERVERS.test(String(scriptsOf(server.manifest).start))) return null;
  for (const part of parts) {
    if (part !== server && isBuilt(part) && (await part.files.has('index.html'))) return part;
  }
  return null;
}

/** Null where none of its packages can be the app. */
export async function adviseRoot(
  files: ProjectFiles,
  root: PackageManifest,
): Promise<RootAdvice | null> {
  const parts = await withoutHandbook(await projectParts(files));
  const manager = await chosenManager(files, root);
  const { build } = scriptsOf(root);
  const nameOf = ({ manifest, folder }: ProjectPart) => String(manifest.name ?? folder);
  const buildWith = (part: ProjectPart) => (hasText(build) ? build : BUILD[manager](nameOf(part)));

  const server = parts.find(hasServer);
  if (server) {
    const start = START[manager](nameOf(server));
    const pages = await pagesBeside(server, parts);
    const builds = [server, pages].filter((part) => part !== null).filter(isBuilt);
    const needsBuild = !hasText(build) && builds.length > 0;
    const all = [...new Set(builds.map(buildWith))].join(' && ');
    return { scripts: { ...(needsBuild && { build: all }), start }, pages: pages?.folder };
  }
  for (const part of parts) {
    const app = await appAmong(part.files);
    if (!app) continue;
    if ('script' in app) {
      // Its own programs may lie there alone.
      const start = `cd ${part.folder} && ${app.script.replace(/^(?!node )/, 'npx ')}`;
      return { scripts: { start } };
    }
    const [pages] = app.pages.split('/');
    return { scripts: { build: `${buildWith(part)} && cp -r ${part.folder}/${pages} .` } };
  }
  const built = parts.find(isBuilt);
  return built
    ? { scripts: { build: `${buildWith(built)} && cp -r ${built.folder}/dist .` } }
    : null;
}
