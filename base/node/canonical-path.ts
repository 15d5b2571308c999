import { realpathSync } from 'node:fs';
import { homedir as systemHomeFolder } from 'node:os';
import { resolve } from 'node:path';

export interface CanonicalPathIdentity {
  absolutePath: string;
  /** The path without symbolic links. Null if the path does not exist or cannot be resolved. */
  realPath: string | null;
  /**
   * The path for comparisons only. On some systems it is converted to lower case, so it may not be the folder's
   * actual name.
   */
  identityPath: string;
  /** Identifies the folder in locks, maps and comparisons. The key is the same for every spelling of the path. */
  key: string;
  /**
   * Whether the path couldn't be resolved. In that case, two paths that lead to the same folder may get different keys.
   */
  degraded: boolean;
}

export interface CanonicalPathOptions {
  platform?: NodeJS.Platform;
  realpathSync?: (path: string) => string;
}

const ignoresCase = (platform: NodeJS.Platform) => platform === 'darwin' || platform === 'win32';

/**
 * Converts the path to composed Unicode characters (NFC), and removes trailing separators except that of a root
 * folder.
 */
function normalize(path: string): string {
  const composed = path.normalize('NFC');
  return composed.replace(/[/\\]+$/, '') || composed.slice(0, 1);
}

/** Resolves a path, so that paths to the same folder can be recognized even if they are written differently. */
export function canonicalPathIdentity(
  path: string,
  options: CanonicalPathOptions = {},
): CanonicalPathIdentity {
  const platform = options.platform ?? process.platform;
  const resolveRealPath = options.realpathSync ?? realpathSync.native;
  // Normalizes paths only on file systems that ignore case. On other file systems, a normalized path could refer to
  // another file or to none.
  const adaptPath = ignoresCase(platform) ? normalize : (value: string) => value;

  const absolutePath = adaptPath(resolve(path));
  let realPath: string | null;
  try {
    realPath = adaptPath(resolveRealPath(absolutePath));
  } catch {
    realPath = null;
  }
  const normalizedPath = normalize(realPath ?? absolutePath);
  const identityPath = ignoresCase(platform) ? normalizedPath.toLowerCase() : normalizedPath;
  return { absolutePath, realPath, identityPath, key: `path:${identityPath}`, degraded: !realPath };
}

export function canonicalPathKey(path: string, options?: CanonicalPathOptions): string {
  return canonicalPathIdentity(path, options).identityPath;
}

/** Returns the real path of a folder, or its absolute path if it can't be resolved. */
export function getCanonicalFolder(path: string): string {
  const { realPath, absolutePath } = canonicalPathIdentity(path);
  return realPath ?? absolutePath;
}

/**
 * Returns whether two paths lead to the same folder, however they are written. Also returns true if neither path is
 * given.
 */
export const isSameFolder = (firstPath?: string | null, secondPath?: string | null): boolean =>
  firstPath && secondPath
    ? canonicalPathKey(firstPath) === canonicalPathKey(secondPath)
    : !firstPath && !secondPath;

/** Returns a folder's path as the agent runtime writes it, for example without symbolic links. */
export function canonicalRuntimePath(
  path: string,
  options: CanonicalPathOptions & { homedir?: string } = {},
): string {
  const { realPath, absolutePath } = canonicalPathIdentity(path, options);
  const candidate = realPath ?? absolutePath;
  if ((options.platform ?? process.platform) !== 'darwin') return candidate;

  // Corrects upper and lower case in the home folder's path, because paths on macOS usually ignore case.
  const home = normalize(resolve(options.homedir ?? systemHomeFolder()));
  const lowerCasePath = candidate.toLowerCase();
  if (lowerCasePath === home.toLowerCase()) return home;
  if (!lowerCasePath.startsWith(`${home.toLowerCase()}/`)) return candidate;
  return home + candidate.slice(home.length);
}
