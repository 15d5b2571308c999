import { createHash } from 'node:crypto';
import { type PausableWork, runWithPauses } from '../../../../../../base/common/pausable-work';
import { readFileStatusSync } from '../../../../../../base/node/file-status';
import { pathIn } from '../checkpoints/checkpoint-git';
import { type Arrival, type FileVersions, readOpenVersions } from './file-versions';

/**
 * Returns a digest that changes whenever somebody touches one of the files. Returns null if the folder has something that
 * no other checkout gets: a repository in place of a file, or a file that git no longer tracks.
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
 * Returns the versions of files that a new worktree takes over from another checkout. They are read while the files are
 * still being copied, and only once for all chats that start at the same time. Returns null if one of the files has
 * changed in the meantime.
 */
export async function readVersionsAtSource(
  source: string,
  names: readonly string[],
  { commit, whenThere, gone }: Arrival,
): Promise<FileVersions | null> {
  const readCurrentState = () =>
    runWithPauses(readState(source, names, { commit, gone })).catch(() => null);
  const state = await readCurrentState();
  if (!state) return null;
  const reading = readings.get(state) ?? {
    versions: readOpenVersions(source, names, { commit }).catch(() => null),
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
