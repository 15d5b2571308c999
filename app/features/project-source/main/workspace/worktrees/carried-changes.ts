import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import { gitFolderOf } from '../../../../../../base/node/git';
import { type Arrival, type FileVersions, readOpenVersions } from './file-versions';
import { readVersionsAtSource } from './versions-at-source';

/** In no ref: those would be pushed with all others. */
const fileIn = (worktree: string): string =>
  join(gitFolderOf(worktree) ?? join(worktree, '.git'), 'carried-changes');

/**
 * Notes in which versions a fresh worktree has taken files along that lie open elsewhere: once its work
 * is merged, they are old there.
 */
export async function noteCarriedChanges(
  source: string,
  worktree: string,
  names: readonly string[],
  arrival: Arrival,
): Promise<void> {
  const versions =
    (await readVersionsAtSource(source, names, arrival)) ??
    (await readOpenVersions(worktree, names, arrival));
  await writeFileAtomically(fileIn(worktree), JSON.stringify([...versions]), 0o600);
}

export const forgetCarriedChanges = (worktree: string): Promise<void> =>
  rm(fileIn(worktree), { force: true });

/** Where a chat goes on from a worktree of its own, only those are the user's that were his there. */
export const passOnCarriedChanges = async (from: string, to: string): Promise<void> => {
  const versions = await readCarriedChanges(from);
  await writeFileAtomically(fileIn(to), JSON.stringify([...versions]), 0o600);
};

export const readCarriedChanges = async (worktree: string): Promise<FileVersions> =>
  new Map(JSON.parse(await readFile(fileIn(worktree), 'utf8').catch(() => '[]')));
