import { realpathSync } from 'node:fs';
import { homedir as systemHomeFolder } from 'node:os';
import { resolve } from 'node:path';

export interface CanonicalPathIdentity {
  absolutePath: string;
  /** Null when the path does not exist or cannot be resolved. */
  realPath: string | null;
  /** For comparing alone: on some systems no folder has this name. */
  identityPath: string;
  /** One key for every way to write the path: for locks, registries and comparisons. */
  key: string;
  /** The identity rests on the written path alone. */
  degraded: boolean;
}

export interface CanonicalPathOptions {
  platform?: NodeJS.Platform;
  realpathSync?: (path: string) => string;
}

const foldsCase = (platform: NodeJS.Platform) => platform === 'darwin' || platform === 'win32';

/** Composed characters and no trailing separators; a root keeps its one. */
function normalise(path: string): string {
  const composed = path.normalize('NFC');
  return composed.replace(/[/\\]+$/, '') || composed.slice(0, 1);
}

export function canonicalPathIdentity(
  path: string,
  options: CanonicalPathOptions = {},
): CanonicalPathIdentity {
  const platform = options.platform ?? process.platform;
  const resolveRealPath = options.realpathSync ?? realpathSync.native;
  // Where names are exact, a rewritten path can name nothing or something else: it stays as it is.
  const written = foldsCase(platform) ? normalise : (value: string) => value;

  const absolutePath = written(resolve(path));
  let realPath: string | null;
  try {
    realPath = written(resolveRealPath(absolutePath));
  } catch {
    realPath = null;
  }
  const normalised = normalise(realPath ?? absolutePath);
  const identityPath = foldsCase(platform) ? normalised.toLowerCase() : normalised;
  return { absolutePath, realPath, identityPath, key: `path:${identityPath}`, degraded: !realPath };
}

export function canonicalPathKey(path: string, options?: CanonicalPathOptions): string {
  return canonicalPathIdentity(path, options).identityPath;
}

/** The folder itself, as far as it is there. */
export function canonicalFolder(path: string): string {
  const { realPath, absolutePath } = canonicalPathIdentity(path);
  return realPath ?? absolutePath;
}

/** However each of the paths is written. No path at all is the same only as none. */
export const isSameFolder = (one?: string | null, other?: string | null): boolean =>
  one && other ? canonicalPathKey(one) === canonicalPathKey(other) : !one && !other;

/** The form of a path that the agent runtime is given. */
export function canonicalRuntimePath(
  path: string,
  options: CanonicalPathOptions & { homedir?: string } = {},
): string {
  const { realPath, absolutePath } = canonicalPathIdentity(path, options);
  const candidate = realPath ?? absolutePath;
  if ((options.platform ?? process.platform) !== 'darwin') return candidate;

  // The home folder is compared by its own spelling elsewhere, so that spelling wins.
  const home = normalise(resolve(options.homedir ?? systemHomeFolder()));
  const folded = candidate.toLowerCase();
  if (folded === home.toLowerCase()) return home;
  if (!folded.startsWith(`${home.toLowerCase()}/`)) return candidate;
  return home + candidate.slice(home.length);
}
