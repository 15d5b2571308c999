import { join } from 'node:path';
import { hasGitEntry, isChatWorktree } from '../../../../../../base/node/git';
import { listNestedRepositories } from '../../publishing/nested-repositories';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { readUserChanges } from '../own-work/carried-files';
import { getCommitCheckedOutByBisect, readHead } from './copy-checkout-state';

const MAX_NAMES = 30;

function listNames(names: readonly string[]): string {
  const others = names.length - MAX_NAMES;
  const listed = names.slice(0, MAX_NAMES).join(', ');
  return others > 0 ? `${listed} and ${others} more` : listed;
}

/**
 * Returns notes for an agent about the files in a chat's worktree: which uncommitted changes are the user's own, which
 * nested repositories are missing, and whether an old commit is checked out. Returns an empty string if there is
 * nothing special.
 */
export async function createWorktreeNotesForAgent(
  worktree: string,
  project: string,
): Promise<string> {
  if (!isChatWorktree(worktree)) return '';
  const notes: string[] = [];
  const carriedChanges = await readUserChanges(worktree);
  const carriedFiles = [...carriedChanges.keys()].map(decodeGitPath);
  const nestedRepositories = await listNestedRepositories(project);
  const missing = nestedRepositories.filter((path) => !hasGitEntry(join(worktree, path)));
  const bisectedCommit = await getCommitCheckedOutByBisect(project);
  const { commit } = await readHead(worktree);
  if (bisectedCommit !== null && bisectedCommit === commit) {
    notes.push(
      'These files are from an old commit that git bisect has checked out in the project folder. If your task is not part of the bisect, tell the user to run git bisect reset in that folder and start another chat.',
    );
  }
  if (carriedFiles.length > 0) {
    notes.push(
      `These files contain the user's uncommitted changes: ${listNames(carriedFiles)}. Commit them only if you change or need them.`,
    );
  }
  if (missing.length > 0) {
    notes.push(
      `These nested Git repositories are missing from this worktree: ${listNames(missing)}. You can't change them from this chat. If your task needs one, tell the user to open it as a separate project.`,
    );
  }
  return notes.join(' ');
}
