import { createHash } from 'node:crypto';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import { readFileStatusSync } from '../../../../../../base/node/file-status';
import { joinGitPath } from '../checkpoints/checkpoint-git';
import { hashEachChangedLine } from '../own-work/changed-lines';
import {
  type FileVersions,
  readVersionsOfUncommittedFiles,
  type WorktreeCopyProgress,
} from './file-versions';

/**
 * Returns a hash that changes whenever one of the files in `names` changes. Returns null if one of them can't be copied
 * to another checkout, because it is a nested repository or is no longer tracked by git.
 */
function* readState(
  folder: string,
  names: readonly string[],
  { commit, omittedFiles }: Pick<WorktreeCopyProgress, 'commit' | 'omittedFiles'>,
): PausableWork<string | null> {
  const hash = createHash('sha256').update(`${folder}\0${commit}\0`);
  for (const name of names) {
    yield undefined;
    const status = readFileStatusSync(joinGitPath(folder, name));
    if (!status) {
      hash.update(`${name}\0missing\0`);
      continue;
    }
    const isFile = status.isFile() || status.isSymbolicLink();
    if (!isFile || omittedFiles?.has(name)) return null;
    hash.update(`${name}\0${status.ino}:${status.size}:${status.mtimeNs}:${status.ctimeNs}\0`);
  }
  return hash.digest('hex');
}

interface Reading<Result> {
  result: Promise<Result | null>;
  waitingChats: number;
}

/** The reads in progress, by a hash of the files' names, sizes and modification times. */
type Readings<Result> = Map<string, Reading<Result>>;
const versionReadings: Readings<FileVersions> = new Map();
const changedLineReadings: Readings<string[]> = new Map();

/**
 * Reads files in the source checkout while they are being copied. Returns null if one of them was changed in the
 * meantime.
 */
async function readDuringCopy<Result>(
  readings: Readings<Result>,
  sourceCheckout: string,
  fileNames: readonly string[],
  { commit, whenCopied, omittedFiles }: WorktreeCopyProgress,
  read: () => Promise<Result>,
): Promise<Result | null> {
  const hashCurrentState = () =>
    runWithoutBlockingEventLoop(
      readState(sourceCheckout, fileNames, { commit, omittedFiles }),
    ).catch(() => null);
  const stateHash = await hashCurrentState();
  if (!stateHash) return null;
  // Chats that copy the same files at the same time read them only once. The last chat to finish removes the shared
  // entry.
  const reading = readings.get(stateHash) ?? {
    result: read().catch(() => null),
    waitingChats: 0,
  };
  readings.set(stateHash, reading);
  reading.waitingChats += 1;
  try {
    await whenCopied;
    const result = await reading.result;
    return (await hashCurrentState()) === stateHash ? result : null;
  } finally {
    reading.waitingChats -= 1;
    if (reading.waitingChats === 0) readings.delete(stateHash);
  }
}

/** Reads the versions of files that are being copied. Returns null if one of them was changed in the meantime. */
export const readVersionsOfCopiedFiles = (
  sourceCheckout: string,
  fileNames: readonly string[],
  copyProgress: WorktreeCopyProgress,
): Promise<FileVersions | null> =>
  readDuringCopy(versionReadings, sourceCheckout, fileNames, copyProgress, () =>
    readVersionsOfUncommittedFiles(sourceCheckout, fileNames, { commit: copyProgress.commit }),
  );

/**
 * Hashes the changed lines of files that are being copied to a new worktree. Reads them there only if they can't be read
 * from the source checkout.
 */
export async function hashChangedLinesOfCopiedFiles(
  sourceCheckout: string,
  newWorktree: string,
  fileNames: readonly string[],
  copyProgress: WorktreeCopyProgress,
): Promise<string[]> {
  if (fileNames.length === 0) return [];
  const hashIn = (worktree: string) => hashEachChangedLine({ worktree, names: fileNames });
  const digests = await readDuringCopy(
    changedLineReadings,
    sourceCheckout,
    fileNames,
    copyProgress,
    () => hashIn(sourceCheckout),
  );
  if (digests) return digests;
  await copyProgress.whenCopied;
  return hashIn(newWorktree);
}
