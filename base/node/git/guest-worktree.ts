import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writePrivateFileAtomically } from '../private-file';
import { linkedGitFolder } from './git-folder';

/** Lies among git's own files of the worktree, which no branch brings along and no agent writes. */
const MARK = 'vostrel-guest-worktree';

async function markOf(worktree: string): Promise<string | null> {
  const link = await readFile(join(worktree, '.git'), 'utf8').catch(() => '');
  const gitFolder = linkedGitFolder(worktree, link);
  return gitFolder && join(gitFolder, MARK);
}

/** Notes that the worktree was made for a guest: it has nothing that its host had not committed. */
export async function markGuestWorktree(worktree: string): Promise<void> {
  const mark = await markOf(worktree);
  if (mark) await writePrivateFileAtomically(mark, '');
}

export async function isGuestWorktree(worktree: string): Promise<boolean> {
  const mark = await markOf(worktree);
  return mark !== null && (await stat(mark).catch(() => null)) !== null;
}

/** Before it gets something that its host did not commit. */
export async function unmarkGuestWorktree(worktree: string): Promise<void> {
  const mark = await markOf(worktree);
  if (mark) await rm(mark, { force: true });
}
