import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import type { Environment } from '../../base/common/setting-names';

/** The application's folders, in which the functions of this package look for programs. */
export interface RuntimeApplication {
  userDataPath: string;
  homePath?: string;
  /** The folder of the main process's code. In a development build, its parent folder is the source repository. */
  applicationPath: string;
  resourcesPath: string;
  isPackaged: boolean;
}

export type Logger = Pick<Console, 'info' | 'warn'>;

export const getHomePath = ({ homePath }: RuntimeApplication): string => homePath || homedir();

export const executableName = (name: string, platform: NodeJS.Platform): string =>
  platform === 'win32' ? `${name}.exe` : name;

export function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** Returns the first path that leads to an executable file. Undefined paths are skipped. */
export const firstExecutable = (paths: readonly (string | undefined)[]): string | undefined =>
  paths.find((path) => path !== undefined && isExecutableFile(path));

export function executableOnPath(
  binaryName: string,
  env: Environment,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder.trim());
  const name = executableName(binaryName, platform);
  return firstExecutable(folders.map((folder) => join(resolve(folder), name)));
}

/** Returns the path in an environment variable if it leads to an executable file. */
export function resolveHelperBinaryEnvOverride(
  envKey: string,
  env: Environment,
  logger: Logger = console,
): string | undefined {
  const path = env[envKey]?.trim();
  if (!path || isExecutableFile(path)) return path || undefined;
  logger.warn(`[runtime-env] ${envKey}=${path} is not executable; ignoring override.`);
  return undefined;
}
