import { realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import { isPathInsideRoot } from '../../../../../base/node/file-identity';
import { pathExists } from '../../../../../base/node/path-exists';
import {
  getPackageManagerWithVersion,
  hasLockfile,
  isPackageManager,
  type PackageManager,
  packageManager,
  readPackageManifest,
} from '../../../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../../../base/node/project/project-files';
import { PREVIEW_INSTALL_FAILED, type PreviewConfig } from '../../contract/previews';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import { SECOND_ATTEMPT_VARIABLE } from './server/preview-server';
import { getReadinessTimeoutMs } from './server/wait-for-ready';

interface PreviewBootstrapCommand {
  command: string;
  args: string[];
  /** The extra time for installing packages, which is added to the readiness timeout. */
  allowanceMs: number;
}

const PREVIEW_INSTALL_ALLOWANCE_MS = 300_000;

async function findLockedFolder(
  root: string,
  folder: string,
  manager: PackageManager,
): Promise<string> {
  for (let directory = folder; ; directory = dirname(directory)) {
    if (await hasLockfile(getProjectFiles(directory), manager)) return directory;
    if (directory === root) break;
  }
  throw new Error(
    `Commit a ${manager} lockfile before moving so preview dependencies can be installed reliably.`,
  );
}

/**
 * Returns the shell command that installs the locked package versions. It runs the package manager through `npx` if the
 * package manager isn't installed.
 */
async function createInstallCommand(
  lockedFolder: string,
  manager: PackageManager,
): Promise<string> {
  if (manager === 'npm') return 'npm ci --no-audit --no-fund';
  const files = getProjectFiles(lockedFolder);
  const manifest = await readPackageManifest(files);
  const managerPackage = await getPackageManagerWithVersion(files, manager, manifest);
  const npx = `npx --yes --package=${managerPackage} --`;
  return `$(command -v ${manager} >/dev/null || echo '${npx}') ${manager} install --frozen-lockfile`;
}

/**
 * Returns a command that installs the locked package versions and then starts the server. If `projectManager` is
 * missing, installs with the package manager from the start command. Returns the original command if it starts neither
 * a package manager nor `npx`.
 */
async function bootstrapPreview(
  dependencyRoot: string,
  cwd: string,
  command: string,
  args: readonly string[],
  projectManager?: PackageManager,
): Promise<PreviewBootstrapCommand> {
  // `env` runs the command that follows the variables in its arguments, as in "env PORT=3000 npm run dev".
  const commandLine =
    basename(command) === 'env' ? args.filter((word) => !/^\w+=/.test(word)) : [command, ...args];
  const program = basename(commandLine[0] ?? '');
  const manager = projectManager ?? program;
  const startsPackageScript = isPackageManager(program) || program === 'npx';
  if (!startsPackageScript || !isPackageManager(manager))
    return { command, args: [...args], allowanceMs: 0 };
  const [root, serverFolder] = [await realpath(dependencyRoot), await realpath(cwd)];
  if (!isPathInsideRoot(root, serverFolder)) {
    throw new Error('Preview dependency directory must be inside the project.');
  }
  const lockedFolder = await findLockedFolder(root, serverFolder, manager);
  if (process.platform === 'win32') {
    throw new Error(
      'Automatic handoff dependency setup currently requires macOS or Linux. Install the saved dependencies and start the preview manually.',
    );
  }
  // Install packages only on the first attempt: a second one finds them already installed.
  const script = [
    'set -e',
    `if [ -z "$${SECOND_ATTEMPT_VARIABLE}" ]; then`,
    `cd ${quoteForShell(lockedFolder)}`,
    "printf '%s\\n' 'Installing saved preview dependencies…'",
    `${await createInstallCommand(lockedFolder, manager)} || {`,
    `printf '%s\\n' ${quoteForShell(PREVIEW_INSTALL_FAILED)}`,
    'exit 1',
    '}',
    'fi',
    `cd ${quoteForShell(serverFolder)}`,
    'exec "$@"',
  ].join('\n');
  return {
    command: '/bin/sh',
    args: ['-c', script, 'vostrel-preview-bootstrap', command, ...args],
    allowanceMs: PREVIEW_INSTALL_ALLOWANCE_MS,
  };
}

/**
 * Returns the configuration with a start command that installs the project's packages first. New checkouts need this,
 * because they don't contain the packages.
 */
export async function addPackageInstallCommand(
  config: PreviewConfig,
  dependencyRoot: string,
  projectManager?: PackageManager,
): Promise<PreviewConfig> {
  if (config.shell?.enabled) return config;
  const { cwd, command, args, readinessCheck } = config;
  const { allowanceMs, ...launch } = await bootstrapPreview(
    dependencyRoot,
    cwd,
    command,
    args,
    projectManager,
  );
  const timeoutMs = getReadinessTimeoutMs(config) + allowanceMs;
  return { ...config, ...launch, readinessCheck: { ...readinessCheck, timeoutMs } };
}

/** Files that package managers write once they have installed all packages. */
const INSTALLED = ['.package-lock.json', '.yarn-integrity', '.yarn-state.yml', '.modules.yaml'];

const hasPackages = async (folder: string): Promise<boolean> => {
  const checks = INSTALLED.map((name) => pathExists(join(folder, 'node_modules', name)));
  return (await Promise.all(checks)).includes(true);
};

/**
 * Searches the folders in the given order for a package manager's lockfile. Returns the package manager of the first
 * lockfile that it finds, or undefined if there is none.
 */
async function findPackageManager(folders: string[]): Promise<PackageManager | undefined> {
  for (const folder of folders) {
    const files = getProjectFiles(folder);
    const manager = await packageManager(files, await readPackageManifest(files));
    if (manager && (await hasLockfile(files, manager))) return manager;
  }
  return undefined;
}

/**
 * Extends a preview configuration with a command that installs the project's packages. This is only needed if the
 * configuration was copied to a new worktree that lacks these packages.
 */
export async function addInstallCommandIfPackagesAreMissing(
  workspace: BrowserWorkspaceRecord,
  config: PreviewConfig,
): Promise<PreviewConfig> {
  const { hasMovedPreview, canonicalProjectPath: root } = workspace;
  if (!hasMovedPreview || !root) return config;
  if ((await hasPackages(root)) || (await hasPackages(config.cwd))) return config;
  // Detect the project's package manager instead of taking it from the command, which may use another one, such as "npm
  // run dev" in a pnpm project.
  const manager = await findPackageManager([config.cwd, root]);
  // If there is no lockfile, the right versions are unknown. The server is then started without an installation, and
  // reports the missing packages.
  return addPackageInstallCommand(config, root, manager).catch(() => config);
}
