import { getRecordOrEmptyObject } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { findAppServerOrStaticPages } from './find-app';
import { type MonorepoPackage, readMonorepoPackages } from './monorepo-packages';
import type { PackageManager, PackageManifest } from './package-manager';
import { isDevOrPreviewServerScript } from './preview-scripts';
import { choosePackageManager } from './project-commands';
import type { ProjectFiles } from './project-files';

const START_COMMANDS: Record<PackageManager, (name: string) => string> = {
  npm: (name) => `npm start --workspace ${name}`,
  pnpm: (name) => `pnpm --filter ${name} start`,
  yarn: (name) => `yarn workspace ${name} start`,
  bun: (name) => `bun run --filter ${name} start`,
};
const BUILD_COMMANDS: Record<PackageManager, (name: string) => string> = {
  npm: () => 'npm run build --workspaces --if-present',
  pnpm: () => 'pnpm -r build',
  yarn: (name) => `yarn workspace ${name} build`,
  bun: () => "bun run --filter '*' build",
};

const scriptsOf = (manifest: PackageManifest) => getRecordOrEmptyObject(manifest.scripts);

/** Commands that usually start a server. Depending on the project's settings, they may only deliver static pages. */
const USUALLY_SERVER = /\b(?:next start|react-router-serve)\b/;

function hasServer({ manifest }: MonorepoPackage): boolean {
  const { start, ...otherScripts } = scriptsOf(manifest);
  return (
    hasText(start) &&
    (USUALLY_SERVER.test(start) || !isDevOrPreviewServerScript(start, otherScripts))
  );
}

async function showsPages(monorepoPackage: MonorepoPackage): Promise<boolean> {
  const { has } = monorepoPackage.files;
  return hasServer(monorepoPackage) || (await has('index.html')) || (await has('src/index.html'));
}

/**
 * Leaves out packages in a folder called "docs", which usually contain only documentation. Keeps them if no other
 * package has pages or a server.
 */
async function leaveOutDocumentation(packages: MonorepoPackage[]): Promise<MonorepoPackage[]> {
  const withoutDocumentation = packages.filter(({ folder }) => !/(?:^|\/)docs$/.test(folder));
  return (await Promise.all(withoutDocumentation.map(showsPages))).includes(true)
    ? withoutDocumentation
    : packages;
}

/** The changes that a monorepo's root package.json needs before one of its packages can be published. */
interface RootAdvice {
  scripts: Record<string, string>;
  /** The folder of the frontend package, if the published backend must also serve the frontend's pages. */
  pages?: string;
}

const isBuilt = ({ manifest }: MonorepoPackage) => hasText(scriptsOf(manifest).build);

async function findFrontendPackage(
  server: MonorepoPackage,
  packages: MonorepoPackage[],
): Promise<MonorepoPackage | null> {
  const startScript = String(scriptsOf(server.manifest).start);
  if (USUALLY_SERVER.test(startScript)) return null;
  const otherPackages = packages.filter((candidate) => candidate !== server && isBuilt(candidate));
  for (const otherPackage of otherPackages) {
    if (await otherPackage.files.has('index.html')) return otherPackage;
  }
  return null;
}

/**
 * Suggests scripts for a monorepo's root package.json that build and start its deployable package. Returns null if
 * there is no such package.
 */
export async function suggestScriptsForMonorepo(
  files: ProjectFiles,
  rootManifest: PackageManifest,
): Promise<RootAdvice | null> {
  const packages = await leaveOutDocumentation(await readMonorepoPackages(files));
  const manager = await choosePackageManager(files, rootManifest);
  const { build } = scriptsOf(rootManifest);
  const nameOf = ({ manifest, folder }: MonorepoPackage) => String(manifest.name ?? folder);
  const buildWith = (monorepoPackage: MonorepoPackage) =>
    hasText(build) ? build : BUILD_COMMANDS[manager](nameOf(monorepoPackage));

  const server = packages.find(hasServer);
  if (server) {
    const start = START_COMMANDS[manager](nameOf(server));
    const pages = await findFrontendPackage(server, packages);
    const builds = [server, pages]
      .filter((monorepoPackage) => monorepoPackage !== null)
      .filter(isBuilt);
    const needsBuild = !hasText(build) && builds.length > 0;
    const all = [...new Set(builds.map(buildWith))].join(' && ');
    return { scripts: { ...(needsBuild && { build: all }), start }, pages: pages?.folder };
  }
  for (const monorepoPackage of packages) {
    const app = await findAppServerOrStaticPages(monorepoPackage.files);
    if (!app) continue;
    if ('script' in app) {
      // Runs the start script in the package's folder, because the programs that it needs might not be installed
      // anywhere else.
      const start = `cd ${monorepoPackage.folder} && ${app.script.replace(/^(?!node )/, 'npx ')}`;
      return { scripts: { start } };
    }
    const [pages] = app.pages.split('/');
    return {
      scripts: {
        build: `${buildWith(monorepoPackage)} && cp -r ${monorepoPackage.folder}/${pages} .`,
      },
    };
  }
  const built = packages.find(isBuilt);
  return built
    ? { scripts: { build: `${buildWith(built)} && cp -r ${built.folder}/dist .` } }
    : null;
}
