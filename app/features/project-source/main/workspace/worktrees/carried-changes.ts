import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import { run } from '../run';
import { type FileVersions, readOpenVersions } from './file-versions';

/** In no ref: those would be pushed with all others. */
const fileIn = async (worktree: string): Promise<string> =>
  resolve(worktree, await run('git', ['rev-parse', '--git-path', 'carried-changes'], worktree));

/**
 * Notes in which versions a fresh worktree has taken files along that lie open elsewhere: once its work
 * is merged, they are old there.
 */
export async function noteCarriedChanges(
  worktree: string,
  names: readonly string[],
): Promise<void> {
  if (names.length === 0) return;
  const versions = await readOpenVersions(worktree, names);
  await writeFileAtomically(await fileIn(worktree), JSON.stringify([...versions]), 0o600);
}

export const readCarriedChanges = async (worktree: string): Promise<FileVersions> =>
  new Map(JSON.parse(await readFile(await fileIn(worktree), 'utf8').catch(() => '[]')));
