/*
 * Works out where the agent runtime listens and how to start it, without starting it. The socket
 * path combines a private folder for the user with a name derived from the user data folder. The
 * start command comes from the first case that applies: an override variable, the Python inside a
 * packaged application, or a development Python that runs the repository's sources. Both Python
 * cases run the same module and differ in interpreter, search path and cache folder.
 */
import { createHash } from 'node:crypto';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import type { Environment } from '../../base/common/setting-names';
import { findOrCreatePrivateFolderIn } from '../../base/node/private-file';
import { executableName, firstExecutable, type RuntimeApplication } from './executables';

export interface SocketPathOptions {
  userDataPath: string;
  platform?: NodeJS.Platform;
  tmpdir?: string;
  uid?: number;
}

/**
 * Counted in bytes, not characters. macOS keeps the path in a field of 104 bytes, which also has
 * to hold the terminating null byte.
 */
const LONGEST_MAC_SOCKET_PATH = 103;

/** Returns the path of the runtime's socket. Each combination of a user and a user data folder has its own path. */
export function resolveSidecarSocketPath({
  userDataPath,
  platform = process.platform,
  tmpdir: temporaryFolder = tmpdir(),
  uid = process.getuid?.(),
}: SocketPathOptions): string {
  // The temporary folder of macOS is a long path for each user that would use up much of the
  // limit. With `/tmp`, uid 501 and a folder named as requested, the whole path takes 57 bytes.
  const base = platform === 'darwin' ? '/tmp' : temporaryFolder;
  const folder = findOrCreatePrivateFolderIn(base, `vostrel-sidecar-${uid ?? 'nouid'}`, uid);
  // Hashing gives the name a fixed length, however long the user data path is. `resolve` makes
  // different spellings of a folder, such as one with a trailing slash, lead to the same socket.
  const identity = createHash('sha256')
    .update(`uid=${uid ?? 'unknown'}\0userDataPath=${resolve(userDataPath)}`)
    .digest('hex')
    .slice(0, 24);
  const path = join(folder, `ns-${identity}.sock`);
  if (platform === 'darwin' && Buffer.byteLength(path) > LONGEST_MAC_SOCKET_PATH) {
    throw new Error(`Sidecar socket path exceeds macOS Unix-domain socket limit: ${path}`);
  }
  return path;
}

export interface SidecarRuntimeCommand {
  command: string;
  args: string[];
  env: Record<string, string>;
  source: 'env-override' | 'packaged-python-module' | 'dev-python-module';
}

const MODULE = ['-m', 'vostrel_sidecar.server'];

/**
 * Skips missing and empty paths, because Python would treat an empty entry in PYTHONPATH as the
 * current folder.
 */
const joinPaths = (...paths: (string | undefined)[]) => paths.filter(Boolean).join(delimiter);

/** Returns where a packaged application contains the agent runtime and its Python. */
export function resolvePackagedAgentRuntimePaths(
  resourcesPath: string,
  platform: NodeJS.Platform = process.platform,
) {
  const runtimeRoot = join(resourcesPath, 'vostrel-sidecar-runtime');
  const pythonHome = join(runtimeRoot, 'python');
  return {
    runtimeRoot,
    agentDir: join(runtimeRoot, 'agent'),
    agentRuntimeDir: join(runtimeRoot, 'agent-runtime'),
    pythonHome,
    sitePackagesDir: join(pythonHome, 'lib', 'site-packages-vostrel'),
    pythonExecutable: join(pythonHome, 'bin', executableName('python3', platform)),
  };
}

/**
 * Returns the Python program for a development build. Prefers that of a virtual environment, either the active one or
 * one in the repository.
 */
export function resolvePythonForSidecar(
  repositoryPath: string,
  env: Environment,
  platform: NodeJS.Platform = process.platform,
): string {
  const chosen = env.VIRTUAL_ENV?.trim();
  // On Windows, the virtual environments in the repository aren't searched.
  if (platform === 'win32') return chosen ? join(chosen, 'Scripts', 'python.exe') : 'python';
  if (chosen) return join(chosen, 'bin', 'python3');
  const environmentFolders = ['backend/.venv', 'agent/.venv', '.venv'];
  const python = firstExecutable(
    environmentFolders.map((environmentFolder) =>
      join(repositoryPath, environmentFolder, 'bin/python3'),
    ),
  );
  // A bare name leaves the search in PATH to the code that starts the process.
  return python ?? 'python3';
}

/** Returns the command that starts the agent runtime. The caller adds the argument `--socket-path`. */
export function resolveSidecarRuntimeCommand(
  app: RuntimeApplication,
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): SidecarRuntimeCommand {
  // A value of only spaces counts as unset. The override gets neither the module arguments nor the
  // Python variables.
  const override = env.VOSTREL_SIDECAR_PATH?.trim();
  if (override) return { command: override, args: [], env: {}, source: 'env-override' };

  const cache = join(app.userDataPath, 'python-cache');
  if (app.isPackaged) {
    const paths = resolvePackagedAgentRuntimePaths(app.resourcesPath, platform);
    const { agentDir, agentRuntimeDir, sitePackagesDir } = paths;
    // The inherited PYTHONPATH comes last, so that its modules can't hide bundled ones of the same
    // name.
    return {
      command: paths.pythonExecutable,
      args: MODULE,
      env: {
        VOSTREL_SIDECAR_RUNTIME_ROOT: paths.runtimeRoot,
        PYTHONHOME: paths.pythonHome,
        PYTHONPATH: joinPaths(agentDir, agentRuntimeDir, sitePackagesDir, env.PYTHONPATH),
        PYTHONPYCACHEPREFIX: cache,
      },
      source: 'packaged-python-module',
    };
  }
  const repository = dirname(app.applicationPath);
  // Doesn't set PYTHONHOME, because the chosen interpreter finds its own standard library. Unlike
  // in a packaged application, a cache folder from the environment takes precedence.
  return {
    command: resolvePythonForSidecar(repository, env, platform),
    args: MODULE,
    env: {
      PYTHONPATH: joinPaths(
        join(repository, 'agent'),
        join(repository, 'agent-runtime'),
        env.PYTHONPATH,
      ),
      PYTHONPYCACHEPREFIX: env.PYTHONPYCACHEPREFIX?.trim() || cache,
    },
    source: 'dev-python-module',
  };
}
