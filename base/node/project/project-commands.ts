import { delimiter, join } from 'node:path';
import { recordOf } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import {
  hasLockfile,
  type PackageManager,
  type PackageManifest,
  packageManager,
  packageOfManager,
  packagesOf,
  readPackageManifest,
} from './package-manager';
import type { ProjectFiles } from './project-files';
import { isNextDevelopmentServer, showsBuild } from './shows-build';

/** How a project is made ready, as its own files say it; null where there is nothing to do. */
interface ProjectCommands {
  /** Brings the project's package manager, which the other commands call by its name. */
  prepare: string | null;
  install: string | null;
  build: string | null;
  start: string | null;
}

/** Beside the history, where neither the project's own files nor its visitors meet it. */
const MANAGER_FOLDER = '.git/package-manager';

/** A lock file that lags behind the packages is no reason to keep an app offline. */
const INSTALL: Record<PackageManager, string> = {
  npm: 'npm install --no-audit --no-fund',
  pnpm: 'pnpm install --no-frozen-lockfile',
  yarn: 'yarn install',
  bun: 'bun install',
};
const BRING = 'npm install --no-save --no-package-lock --no-audit --no-fund';

/** `next` would listen to the whole network. */
const toThisComputer = (script: string) =>
  script.replace(/\bnext start\b(?!.*(?:\s-H|--hostname))/, 'next start -H "$HOST"');

/** Which package manager the project's commands call. */
export async function chosenManager(
  files: ProjectFiles,
  manifest: PackageManifest,
): Promise<PackageManager> {
  const isPnpm = (await hasLockfile(files, 'pnpm')) || (await files.has('pnpm-workspace.yaml'));
  return (await packageManager(files, manifest)) ?? (isPnpm ? 'pnpm' : 'npm');
}

export async function readProjectCommands(files: ProjectFiles): Promise<ProjectCommands> {
  const manifest = await readPackageManifest(files);
  if (!manifest) {
    if (!(await files.has('package.json'))) {
      return { prepare: null, install: null, build: null, start: null };
    }
    throw new Error('The file package.json of this project cannot be read.');
  }
  const manager = await chosenManager(files, manifest);
  const packages = packagesOf(manifest);
  const hasPackages =
    manifest.workspaces !== undefined ||
    (await files.has('pnpm-workspace.yaml')) ||
    (await hasLockfile(files, manager)) ||
    packages.length > 0;
  const scripts = recordOf(manifest.scripts);
  const start = [scripts.prestart, scripts.start].filter(hasText).join(' && ');
  // Expo's starter has no build script, and its "start" is for developers with phones.
  const isExpo = /\bexpo start\b/.test(start) && showsBuild(start, scripts);
  let build: string | null = null;
  if (hasText(scripts.build)) build = `${manager} run build`;
  else if (isExpo && packages.includes('react-native-web')) build = 'expo export -p web';
  else if (isNextDevelopmentServer(start, scripts)) build = 'next build';
  const commands = {
    install: hasPackages ? INSTALL[manager] : null,
    build,
    start: hasText(scripts.start) && !isExpo ? toThisComputer(start) : null,
  };
  const isCalled = Object.values(commands).some((command) => command?.includes(manager));
  if (manager === 'npm' || !isCalled) return { prepare: null, ...commands };
  const brought = await packageOfManager(files, manager, manifest);
  return { prepare: `${BRING} --prefix ${MANAGER_FOLDER} ${brought}`, ...commands };
}

/** Scripts find the project's own programs, without the seconds that a package manager takes. */
export const ownPrograms = (folder: string): NodeJS.ProcessEnv => ({
  PATH: [folder, join(folder, MANAGER_FOLDER)]
    .map((place) => join(place, 'node_modules', '.bin'))
    .concat(process.env.PATH ?? [])
    .join(delimiter),
  // Else no program lies there.
  YARN_NODE_LINKER: 'node-modules',
  YARN_ENABLE_IMMUTABLE_INSTALLS: 'false',
});
