import { createHash } from 'node:crypto';
import {
  type PausableWork,
  runWithoutBlockingEventLoop,
} from '../../../../../../base/common/pausable-work';
import { readFileStatusSync } from '../../../../../../base/node/file-status';
import { joinGitPath } from '../checkpoints/checkpoint-git';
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

interface Reading {
  versions: Promise<FileVersions | null>;
  waitingChats: number;
}

/** The reads in progress, by a hash of the files' names, sizes and modification times. */
const readings = new Map<string, Reading>();

/** Reads the versions of files that are being copied. Returns null if one of them was changed in the meantime. */
export async function readVersionsOfCopiedFiles(
  sourceCheckout: string,
  fileNames: readonly string[],
  { commit, whenCopied, omittedFiles }: WorktreeCopyProgress,
): Promise<FileVersions | null> {
  const hashCurrentState = () =>
    runWithoutBlockingEventLoop(
      readState(sourceCheckout, fileNames, { commit, omittedFiles }),
    ).catch(() => null);
  const stateHash = await hashCurrentState();
  if (!stateHash) return null;
  // Chats that copy the same files at the same time read them only once. The last chat to finish removes the shared
  // entry.
  const reading = readings.get(stateHash) ?? {
    versions: readVersionsOfUncommittedFiles(sourceCheckout, fileNames, { commit }).catch(
      () => null,
    ),
    waitingChats: 0,
  };
  readings.set(stateHash, reading);
  reading.waitingChats += 1;
  try {
    await whenCopied;
    const versions = await reading.versions;
    return (await hashCurrentState()) === stateHash ? versions : null;
  } finally {
    reading.waitingChats -= 1;
    if (reading.waitingChats === 0) readings.delete(stateHash);
  }
}
