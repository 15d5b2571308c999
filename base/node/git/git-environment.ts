import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, join } from 'node:path';
import type { Environment } from '../../common/setting-names';
import { runProgram } from '../run-program';

const GIT_VERIFY_TIMEOUT_MS = 2000;

/** The path of the git executable that this process uses. It is set once, before any service runs a command. */
export let resolvedGitPath = 'git';

type Logger = Pick<Console, 'info' | 'warn'>;
type FileTest = (path: string) => boolean;
type Verifier = (path: string) => boolean;

/** A git installation that includes its own helper programs. */
interface GitDistribution {
  executable: string;
  execFolder: string;
}

const distributionIn = (folder: string): GitDistribution => ({
  executable: join(folder, 'bin', 'git'),
  execFolder: join(folder, 'libexec', 'git-core'),
});
const packagedGit = (resourcesFolder: string) => distributionIn(join(resourcesFolder, 'git'));
const builtGit = (applicationFolder: string) =>
  distributionIn(join(applicationFolder, 'dist', 'release', 'git'));

/**
 * Adds the folders in which users install their tools to `PATH`. An application that is started from the desktop
 * inherits a `PATH` without them.
 */
export function prepareDesktopToolPath(
  env: Environment = process.env,
  homeFolder = homedir(),
  platform: NodeJS.Platform = process.platform,
): void {
  if (platform === 'win32') return;
  const isMac = platform === 'darwin';
  const userFolders = [
    '.local/bin',
    '.cargo/bin',
    '.volta/bin',
    '.local/share/mise/shims',
    '.asdf/shims',
  ];
  if (isMac) userFolders.push('Library/pnpm');
  const folders = [
    ...userFolders.map((folder) => `${homeFolder}/${folder}`),
    ...(env.PATH ?? '').split(delimiter).filter(Boolean),
    ...(isMac ? ['/opt/homebrew/bin', '/opt/homebrew/sbin'] : []),
    '/usr/local/bin',
    '/usr/local/sbin',
    '/usr/bin',
    '/bin',
    '/usr/sbin',
    '/sbin',
  ];
  env.PATH = [...new Set(folders)].join(delimiter);
}

/**
 * Returns whether a git executable works and supports `git worktree add --orphan`. Repositories without a commit need
 * that option for their worktrees, and older versions of git lack it.
 */
export function verifyGitBinary(path: string): boolean {
  const probe = (...parameters: string[]) =>
    spawnSync(path, parameters, {
      encoding: 'utf8',
      timeout: GIT_VERIFY_TIMEOUT_MS,
      windowsHide: true,
    });
  const version = probe('--version');
  if (version.status !== 0 || !version.stdout.startsWith('git version ')) return false;
  const usage = probe('worktree', 'add', '-h');
  return !usage.error && `${usage.stdout}\n${usage.stderr}`.includes('--orphan');
}

/** Returns the path in the environment variable `VOSTREL_GIT_BIN`, or null if it isn't set or can't be used. */
export function resolveConfiguredGitPath(
  env: Environment,
  fileExists: FileTest = existsSync,
  verify: Verifier = verifyGitBinary,
  logger: Logger = console,
): string | null {
  const path = env.VOSTREL_GIT_BIN?.trim();
  if (!path) return null;
  const ignoreOverride = (reason: string) => {
    logger.warn(`[GitBootstrap] VOSTREL_GIT_BIN=${path} ${reason}; ignoring override.`);
    return null;
  };
  if (!isAbsolute(path) || !fileExists(path))
    return ignoreOverride('is not an existing absolute path');
  if (!verify(path)) return ignoreOverride('lacks required Git capabilities');
  logger.info('[GitBootstrap] Using VOSTREL_GIT_BIN override.');
  return path;
}

const NATIVE_CANDIDATES = [
  '/opt/homebrew/bin/git',
  '/usr/local/bin/git',
  '/opt/local/bin/git',
  '/Library/Developer/CommandLineTools/usr/bin/git',
  '/Applications/Xcode.app/Contents/Developer/usr/bin/git',
];
/**
 * The operating system's own folders. Their git is skipped, because it may be old, or only offer to install developer
 * tools.
 */
const SYSTEM_FOLDERS = ['/usr/bin', '/usr/sbin', '/bin', '/sbin'];

/** Returns the path of the first suitable git executable that the user has installed, or null if there is none. */
export function resolveNativeGitPath(
  env: Environment,
  fileExists: FileTest = existsSync,
  verify: Verifier = verifyGitBinary,
  logger: Logger = console,
): string | null {
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => folder && !SYSTEM_FOLDERS.includes(folder))
    .map((folder) => join(folder, 'git'));
  const path = [...new Set([...NATIVE_CANDIDATES, ...onPath])].find(
    (candidate) => fileExists(candidate) && verify(candidate),
  );
  if (!path) return null;
  logger.info('[GitBootstrap] Using verified native git.');
  return path;
}

/** Returns the path of the git executable that comes with the application, or null if it is missing. */
export function resolvePackagedGitPath(
  applicationFolder: string,
  resourcesFolder: string,
  fileExists: FileTest = existsSync,
  logger: Logger = console,
): string | null {
  const copies = {
    packaged: packagedGit(resourcesFolder),
    development: builtGit(applicationFolder),
  };
  for (const [name, { executable }] of Object.entries(copies)) {
    if (!fileExists(executable)) continue;
    logger.info(`[GitBootstrap] Using the ${name} copy of git.`);
    return executable;
  }
  return null;
}

/**
 * Returns the path of the git executable to use: the configured one, or else one that the user has installed, or else
 * the one that comes with the application. Returns "git" if there is none.
 */
export function resolveGitBinaryPath(
  env: Environment,
  applicationFolder: string,
  resourcesFolder: string,
  fileExists: FileTest = existsSync,
  verify: Verifier = verifyGitBinary,
  logger: Logger = console,
): string {
  const path =
    resolveConfiguredGitPath(env, fileExists, verify, logger) ??
    resolveNativeGitPath(env, fileExists, verify, logger) ??
    resolvePackagedGitPath(applicationFolder, resourcesFolder, fileExists, logger);
  if (path) return path;
  logger.warn(
    '[GitBootstrap] No bundled or user-installed git found — falling back to bare "git".',
  );
  return 'git';
}

/**
 * Sets `GIT_EXEC_PATH` if the chosen git is bundled with the application. The bundled git can't find its helper
 * programs by itself, because it isn't in the folder for which it was built.
 */
export function configureBundledGitEnvironment(
  gitPath: string,
  applicationFolder: string,
  resourcesFolder: string,
  env: Environment,
): void {
  const distribution = [packagedGit(resourcesFolder), builtGit(applicationFolder)].find(
    ({ executable }) => executable === gitPath,
  );
  if (distribution) env.GIT_EXEC_PATH = distribution.execFolder;
}

async function reportVersion(gitPath: string): Promise<void> {
  const result = await runProgram(gitPath, ['--version'], { timeoutMs: GIT_VERIFY_TIMEOUT_MS });
  if (result.code === 0) {
    console.info(`[GitBootstrap] Verified: ${result.stdout.toString().trim()}`);
  } else {
    const reason = result.stderr.trim() || (result.reason ?? result.failure);
    console.error('[GitBootstrap] CRITICAL: git binary non-functional.', reason);
  }
}

/** Chooses the git executable of this process, and adds its folder to `PATH` so that child processes find it too. */
export function bootstrapGitEnvironment(
  applicationFolder: string,
  resourcesFolder: string,
  env: Environment = process.env,
): void {
  prepareDesktopToolPath(env);
  resolvedGitPath = resolveGitBinaryPath(env, applicationFolder, resourcesFolder);
  configureBundledGitEnvironment(resolvedGitPath, applicationFolder, resourcesFolder, env);
  console.info(`[GitBootstrap] Using git: ${resolvedGitPath}`);
  if (resolvedGitPath === 'git') {
    console.warn('[GitBootstrap] Skipping verification for unresolved bare git command.');
    return;
  }
  const folder = dirname(resolvedGitPath);
  if (!(env.PATH ?? '').split(delimiter).includes(folder)) {
    env.PATH = folder + delimiter + env.PATH;
  }
  void reportVersion(resolvedGitPath);
}
