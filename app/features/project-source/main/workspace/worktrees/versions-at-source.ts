import { createHash } from 'node:crypto';
import { type PausableWork, runWithoutBlocking } from '../../../../../../base/common/pausable-work';
import { readFileStatusSync } from '../../../../../../base/node/file-status';
import { pathIn } from '../checkpoints/checkpoint-git';
import { type Arrival, type FileVersions, readOpenVersions } from './file-versions';

/**
 * Returns a hash that changes whenever one of the files does. Returns null if a file can't be copied to another
 * checkout, because it is a nested repository or git no longer tracks it.
 */
function* readState(
  folder: string,
  names: readonly string[],
  { commit, gone }: Pick<Arrival, 'commit' | 'gone'>,
): PausableWork<string | null> {
  const hash = createHash('sha256').update(`${folder}\0${commit}\0`);
  for (const name of names) {
    const found = readFileStatusSync(pathIn(folder, name));
    if (found && (gone?.has(name) || !(found.isFile() || found.isSymbolicLink()))) return null;
    const times = found && `${found.ino}:${found.size}:${found.mtimeNs}:${found.ctimeNs}`;
    hash.update(`${name}\0${times}\0`);
    yield undefined;
  }
  return hash.digest('hex');
}

interface Reading {
  versions: Promise<FileVersions | null>;
  users: number;
}

const readings = new Map<string, Reading>();

/**
 * Returns the versions of files that are being copied from another checkout to a new worktree. Chats that start at the
 * same time share the result. Returns null if one of the files has changed in the meantime.
 */
export async function readVersionsAtSource(
  sourceCheckout: string,
  names: readonly string[],
  { commit, whenThere, gone }: Arrival,
): Promise<FileVersions | null> {
  const readCurrentState = () =>
    runWithoutBlocking(readState(sourceCheckout, names, { commit, gone })).catch(() => null);
  const state = await readCurrentState();
  if (!state) return null;
  const reading = readings.get(state) ?? {
    versions: readOpenVersions(sourceCheckout, names, { commit }).catch(() => null),
    users: 0,
  };
  readings.set(state, reading);
  reading.users += 1;
  try {
    await whenThere;
    const versions = await reading.versions;
    return (await readCurrentState()) === state ? versions : null;
  } finally {
    reading.users -= 1;
    if (reading.users === 0) readings.delete(state);
  }
}
