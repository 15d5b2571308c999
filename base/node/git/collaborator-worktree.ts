import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writePrivateFileAtomically } from '../private-file';
import { parseLinkedGitFolder } from './git-folder';

/**
 * An empty file with this name marks a worktree that was created for a collaborator. It is in the worktree's git
 * folder, so that it is never committed.
 */
const MARK_FILE = 'vostrel-guest-worktree';

async function getMarkPath(worktree: string): Promise<string | null> {
  const link = await readFile(join(worktree, '.git'), 'utf8').catch(() => '');
  const gitFolder = parseLinkedGitFolder(worktree, link);
  return gitFolder && join(gitFolder, MARK_FILE);
}

/** Marks a worktree as created for a collaborator: it contains nothing that the host hasn't committed. */
export async function markWorktreeAsCreatedForCollaborator(worktreeFolder: string): Promise<void> {
  const mark = await getMarkPath(worktreeFolder);
  if (mark) await writePrivateFileAtomically(mark, '');
}

export async function isCollaboratorWorktree(worktree: string): Promise<boolean> {
  const mark = await getMarkPath(worktree);
  return mark !== null && (await stat(mark).catch(() => null)) !== null;
}

/**
 * Collaborators can read all files in a marked worktree. Remove the mark before you copy private files such as `.env`
 * into the worktree.
 */
export async function unmarkCollaboratorWorktree(worktree: string): Promise<void> {
  const mark = await getMarkPath(worktree);
  if (mark) await rm(mark, { force: true });
}
