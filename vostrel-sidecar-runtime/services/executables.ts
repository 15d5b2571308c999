import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import type { Environment } from '../../base/common/setting-names';

/** Where the application lies, as the functions that look for programs are told. */
export interface RuntimeApplication {
  userDataPath: string;
  homePath?: string;
  /** The folder of the main process's code; in a development build its parent holds the sources. */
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

/** A place that is not known is none. */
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

/** The program that a setting names, when it is one. */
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
