import { join } from 'node:path';
import { hasGitEntry, isChatWorktree } from '../../../../../../base/node/git';
import { listNestedRepositories } from '../../publishing/nested-repositories';
import { decodeGitPath } from '../checkpoints/checkpoint-git';
import { readCarriedChanges } from '../own-work/carried-files';
import { findBisectedCommit, readHead } from './copy-checkout-state';

const MOST_NAMES = 30;

function listNames(names: readonly string[]): string {
  const others = names.length - MOST_NAMES;
  const listed = names.slice(0, MOST_NAMES).join(', ');
  return others > 0 ? `${listed} and ${others} more` : listed;
}

/**
 * Returns notes for an agent about the files in a chat's worktree: which uncommitted changes are the user's own, which
 * nested repositories are missing, and whether an old commit is checked out. Returns an empty string if there is
 * nothing special.
 */
export async function describeFilesForAgent(worktree: string, project: string): Promise<string> {
  if (!isChatWorktree(worktree)) return '';
  const carried = [...(await readCarriedChanges(worktree)).keys()].map(decodeGitPath);
  const inner = await listNestedRepositories(project);
  const missing = inner.filter((path) => !hasGitEntry(join(worktree, path)));
  const bisected = await findBisectedCommit(project);
  const isOld = bisected !== null && bisected === (await readHead(worktree)).commit;
  return [
    isOld &&
      'The files are those of an old commit, which git bisect has checked out in the project’s folder: for work that is no part of that search, tell the user to run git bisect reset there and begin another chat.',
    carried.length > 0 &&
      `The user's own uncommitted changes: ${listNames(carried)}. When you commit, leave them out, but for what your work has changed or needs.`,
    missing.length > 0 &&
      `Not here: ${listNames(missing)}. Each is a Git repository of its own in the project's folder, and can't be changed from this chat. If the work needs one, say that the user can open it as a project of its own.`,
  ]
    .filter(Boolean)
    .join(' ');
}
