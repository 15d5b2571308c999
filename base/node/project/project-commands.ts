import { delimiter, join } from 'node:path';
import { getRecordOrEmptyObject } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { inlineScriptsThatRunProgram } from './called-scripts';
import {
  getDependencyNames,
  getPackageManagerWithVersion,
  hasLockfile,
  type PackageManager,
  type PackageManifest,
  packageManager,
  readPackageManifest,
} from './package-manager';
import { isDevOrPreviewServerScript } from './preview-scripts';
import type { ProjectFiles } from './project-files';

/**
 * The commands that install, build and start a project, according to its files. A command is null if it isn't needed.
 */
interface ProjectCommands {
  /** The command that installs the project's package manager, which the other commands call by its name. */
  prepare: string | null;
  install: string | null;
  build: string | null;
  start: string | null;
}

/**
 * The folder in which the package manager is installed. It is in `.git`, so that it stays separate from the project's
 * own files, and visitors of the published app can't access it.
 */
const MANAGER_FOLDER = '.git/package-manager';

/**
 * The commands that install a project's packages. They also work if the lock file doesn't match package.json, so that
 * the app can be published anyway.
 */
const INSTALL_COMMANDS: Record<PackageManager, string> = {
  npm: 'npm install --no-audit --no-fund',
  pnpm: 'pnpm install --no-frozen-lockfile',
  yarn: 'yarn install',
  bun: 'bun install',
};
const INSTALL_MANAGER = 'npm install --no-save --no-package-lock --no-audit --no-fund';

const NEXT_DEV = 'next dev';
const NEXT_DEV_WITH_OPTIONS =
  /\bnext dev\b(?:\s+(?:-[pH]|--port|--hostname)[\s=]*(?:"[^"]*"|[^\s"'&|;]+)|\s+-[\w-]+)*/g;

/** Makes `next start` listen only on this computer. By default, it would listen on the whole network. */
const limitToThisComputer = (script: string) =>
  script.replace(/\bnext start\b(?!.*(?:\s-H|--hostname))/, 'next start -H "$HOST"');

/** Returns the package manager that the project's commands use. */
export async function choosePackageManager(
  files: ProjectFiles,
  manifest: PackageManifest,
): Promise<PackageManager> {
  const isPnpm = (await hasLockfile(files, 'pnpm')) || (await files.has('pnpm-workspace.yaml'));
  return (await packageManager(files, manifest)) ?? (isPnpm ? 'pnpm' : 'npm');
}

/**
 * Returns the commands that install, build and start a project. Unless `keepNextDevCommand` is set, `next start`
 * replaces `next dev` in the start command.
 */
export async function readProjectCommands(
  files: ProjectFiles,
  { keepNextDevCommand = false } = {},
): Promise<ProjectCommands> {
  const manifest = await readPackageManifest(files);
  if (!manifest) {
    if (!(await files.has('package.json'))) {
      return { prepare: null, install: null, build: null, start: null };
    }
    throw new Error('This project’s package.json is not valid.');
  }
  const manager = await choosePackageManager(files, manifest);
  const packages = getDependencyNames(manifest);
  const hasPackages =
    manifest.workspaces !== undefined ||
    (await files.has('pnpm-workspace.yaml')) ||
    (await hasLockfile(files, manager)) ||
    packages.length > 0;
  const scripts = getRecordOrEmptyObject(manifest.scripts);
  const writtenStart = [scripts.prestart, scripts.start].filter(hasText).join(' && ');
  const start = inlineScriptsThatRunProgram(NEXT_DEV, writtenStart, scripts);
  // New Expo projects have no build script, and their "start" script is only for development on phones.
  const isExpo = /\bexpo start\b/.test(start) && isDevOrPreviewServerScript(start, scripts);
  let build: string | null = null;
  if (hasText(scripts.build)) build = `${manager} run build`;
  else if (isExpo && packages.includes('react-native-web')) build = 'expo export -p web';
  else if (start.includes(NEXT_DEV)) build = 'next build';
  // Starts Next.js in production mode, because its development server is slow and reveals the app's server-side source
  // code.
  const startCommand = keepNextDevCommand
    ? writtenStart
    : start.replace(NEXT_DEV_WITH_OPTIONS, 'next start');
  const commands = {
    install: hasPackages ? INSTALL_COMMANDS[manager] : null,
    build,
    start: hasText(scripts.start) && !isExpo ? limitToThisComputer(startCommand) : null,
  };
  // npm comes with Node.js. Any other package manager must be installed first if a command uses it.
  const isCalled = Object.values(commands).some((command) => command?.includes(manager));
  if (manager === 'npm' || !isCalled) return { prepare: null, ...commands };
  const managerPackage = await getPackageManagerWithVersion(files, manager, manifest);
  return {
    prepare: `${INSTALL_MANAGER} --prefix ${MANAGER_FOLDER} ${managerPackage}`,
    ...commands,
  };
}

/**
 * Returns the environment variables that scripts need to find the project's installed programs. Running them through a
 * package manager would take seconds longer.
 */
export const getEnvironmentForProjectScripts = (folder: string): NodeJS.ProcessEnv => ({
  PATH: [folder, join(folder, MANAGER_FOLDER)]
    .map((parentFolder) => join(parentFolder, 'node_modules', '.bin'))
    .concat(process.env.PATH ?? [])
    .join(delimiter),
  // Makes Yarn install the packages into `node_modules`, where scripts look for programs.
  YARN_NODE_LINKER: 'node-modules',
  YARN_ENABLE_IMMUTABLE_INSTALLS: 'false',
});
