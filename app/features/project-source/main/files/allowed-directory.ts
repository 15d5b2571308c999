import { constants, type Stats } from 'node:fs';
import { type FileHandle, open, realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { NO_FOLLOW_FLAGS, sameFileIdentity } from '../../../../../base/node/file-identity';
import { type AllowedRoot, resolveLiveTrustedRoot } from './allowed-roots';

interface VerifiedDirectory {
  /** Without links. */
  path: string;
  stat: Stats;
  /** The allowed roots that are this very folder. */
  matchingRoots: AllowedRoot[];
}

interface OpenDirectory {
  handle: FileHandle;
  path: string;
  stat: Stats;
}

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

/** Being inside one is not enough. */
async function rootsThatAre(
  directory: Stats,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<AllowedRoot[]> {
  const matching: AllowedRoot[] = [];
  for (const root of allowedRoots) {
    const live = await resolveLiveTrustedRoot(root);
    const status = live === null ? null : await stat(live).catch(() => null);
    if (status && sameFileIdentity(status, directory)) matching.push(root);
  }
  return matching;
}

/**
 * Runs something in a project's folder, and fails when the folder was moved, replaced or no longer
 * allowed before it ended.
 */
export function withRevalidatedAllowedProjectDirectory<Result>(
  rawDirectory: string,
  allowedRoots: Iterable<AllowedRoot>,
  operation: (directory: VerifiedDirectory) => Promise<Result>,
): Promise<Result> {
  const roots = [...allowedRoots];
  return withOpenDirectory(rawDirectory, async ({ handle, path, stat: opened }) => {
    const checkPlace = async () => {
      const [realPath, status] = await Promise.all([
        realpath(resolve(rawDirectory)).catch(() => null),
        handle.stat(),
      ]);
      const there = realPath === path ? await stat(path).catch(() => null) : null;
      if (!there || !sameFileIdentity(there, opened) || !sameFileIdentity(status, opened)) {
        throw new Error('Project directory changed while the operation was running');
      }
    };
    const revalidate = async (): Promise<VerifiedDirectory> => {
      await checkPlace();
      const matchingRoots = await rootsThatAre(opened, roots);
      if (matchingRoots.length === 0) throw new Error('Project path is not registered');
      await checkPlace();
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
