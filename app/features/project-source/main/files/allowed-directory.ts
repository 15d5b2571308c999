import { constants, type Stats } from 'node:fs';
import { type FileHandle, open, realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { NO_FOLLOW_FLAGS, sameFileIdentity } from '../../../../../base/node/file-identity';
import { type AllowedRoot, resolveLiveTrustedRoot } from './allowed-roots';

interface VerifiedDirectory {
  /** The path with all symbolic links resolved. */
  path: string;
  stat: Stats;
  /** The allowed roots that refer to exactly this folder. */
  matchingRoots: AllowedRoot[];
}

interface OpenDirectory {
  handle: FileHandle;
  path: string;
  stat: Stats;
}

/** Runs an operation while the directory is open. Throws if the path leads to another directory afterwards. */
async function withOpenDirectory<Result>(
  rawDirectory: string,
  operation: (directory: OpenDirectory) => Promise<Result>,
): Promise<Result> {
  const directory = resolve(rawDirectory);
  const handle = await open(directory, constants.O_RDONLY | NO_FOLLOW_FLAGS);
  try {
    const status = await handle.stat();
    if (!status.isDirectory()) throw new Error('Project path is not a directory');
    const path = await realpath(directory);
    if (!sameFileIdentity(await stat(path), status)) {
      throw new Error('Project directory changed while it was being authorized');
    }
    return await operation({ handle, path, stat: status });
  } finally {
    await handle.close();
  }
}

/** Returns the allowed roots that refer to the given directory, even if their paths differ from its path. */
async function findMatchingRoots(
  directory: Stats,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<AllowedRoot[]> {
  const matching: AllowedRoot[] = [];
  for (const root of allowedRoots) {
    const realPath = await resolveLiveTrustedRoot(root);
    const status = realPath === null ? null : await stat(realPath).catch(() => null);
    if (status && sameFileIdentity(status, directory)) matching.push(root);
  }
  return matching;
}

/**
 * Runs an operation in a project folder. When the operation ends, throws an error if the folder has been moved or
 * replaced, or is no longer allowed.
 */
export function withRevalidatedAllowedProjectDirectory<Result>(
  rawDirectory: string,
  allowedRoots: Iterable<AllowedRoot>,
  operation: (directory: VerifiedDirectory) => Promise<Result>,
): Promise<Result> {
  const roots = [...allowedRoots];
  return withOpenDirectory(rawDirectory, async ({ handle, path, stat: opened }) => {
    const assertUnchanged = async () => {
      const [realPath, openStatus] = await Promise.all([
        realpath(resolve(rawDirectory)).catch(() => null),
        handle.stat(),
      ]);
      const pathStatus = realPath === path ? await stat(path).catch(() => null) : null;
      const isUnchanged =
        pathStatus !== null &&
        sameFileIdentity(pathStatus, opened) &&
        sameFileIdentity(openStatus, opened);
      if (!isUnchanged) {
        throw new Error('Project directory changed while the operation was running');
      }
    };
    const revalidate = async (): Promise<VerifiedDirectory> => {
      await assertUnchanged();
      const matchingRoots = await findMatchingRoots(opened, roots);
      if (matchingRoots.length === 0) throw new Error('Project path is not registered');
      await assertUnchanged();
      return { path, stat: opened, matchingRoots };
    };

    const directory = await revalidate();
    let result: Result;
    try {
      result = await operation(directory);
    } catch (error) {
      await revalidate();
      throw error;
    }
    await revalidate();
    return result;
  });
}
