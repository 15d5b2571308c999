import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { isPathInsideRoot } from '../../../../../base/node/file-identity';
import type { PreviewConfig } from '../../../browser-workspace/contract/previews';
import type { PortablePreviewConfig } from '../../contract/runtime-handoff';

/** Resolves the symbolic links in a path, as far as the path exists. */
function filesystemPath(path: string): string {
  const absolute = resolve(path);
  try {
    return realpathSync.native(absolute);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    const parent = dirname(absolute);
    return parent === absolute ? absolute : join(filesystemPath(parent), basename(absolute));
  }
}

/** Returns a folder's path relative to the project, or null if it is outside the project. */
function placeInProject(projectPath: string, folder: string): string | null {
  const [root, place] = [filesystemPath(projectPath), filesystemPath(folder)];
  return isPathInsideRoot(root, place) ? relative(root, place) || '.' : null;
}

const launcherFolder = () =>
  process.env.VOSTREL_DEV_SETUP_DIR || join(homedir(), '.vostrel', 'dev-setup');

/** Returns whether the command only sets up the environment for another program, as `env` does. */
function isLocalLauncher(command: string): boolean {
  const name = basename(command);
  if (name === 'env' || name === 'mise-preview-launcher') return true;
  return /^preview-.+\.sh$/.test(name) && resolve(dirname(command)) === resolve(launcherFolder());
}

/** Makes a preview configuration work on other computers. Throws if the configuration depends on this computer. */
export function portableFromLocal(
  projectPath: string,
  config: PreviewConfig | null | undefined,
): PortablePreviewConfig | null {
  if (!config) return null;
  if (!projectPath.trim()) {
    throw new Error('The project path is unavailable for VM preview startup.');
  }
  if (config.shell?.enabled) {
    throw new Error('Approved shell previews cannot be transferred to a VM automatically.');
  }
  const cwdRelative = placeInProject(projectPath, config.cwd);
  if (cwdRelative === null) {
    throw new Error(
      'Preview working directory must be inside the project before shifting to a VM.',
    );
  }
  const { command, args, env, expectedUrl, readinessCheck } = config;
  // Leaves out launchers such as `env`, and the program's folder. For example, `/usr/bin/env npm start` and
  // `/usr/bin/npm start` both become `npm start`.
  const argv = isLocalLauncher(command) ? [...args] : [basename(command), ...args];
  if (!argv[0]) throw new Error('Preview command is empty.');
  return {
    version: 1,
    cwdRelative,
    argv,
    expectedUrl,
    env: { ...env },
    readinessCheck: { ...readinessCheck },
  };
}

export function localFromPortable(
  projectPath: string,
  config: PortablePreviewConfig,
): PreviewConfig {
  const { version, cwdRelative, argv, env, expectedUrl, readinessCheck } = config;
  const isValid = version === 1 && cwdRelative && !isAbsolute(cwdRelative) && argv.length > 0;
  if (!isValid) throw new Error('VM preview configuration is invalid.');
  const cwd = resolve(projectPath, cwdRelative);
  if (placeInProject(projectPath, cwd) === null) {
    throw new Error('VM preview working directory escapes the local project.');
  }
  return {
    version: 1,
    cwd,
    expectedUrl,
    // The command must be an absolute path, so `/usr/bin/env` is used to find the program in the `PATH`.
    command: '/usr/bin/env',
    args: [...argv],
    env: { ...env },
    readinessCheck: { ...readinessCheck },
  };
}
