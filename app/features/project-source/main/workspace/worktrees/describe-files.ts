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
      'These files are from an old commit that git bisect has checked out in the project folder. For work that is not part of that search, tell the user to run git bisect reset there and start another chat.',
    carried.length > 0 &&
      `The user's own uncommitted changes: ${listNames(carried)}. Commit only those that your work has changed or needs.`,
    missing.length > 0 &&
      `Not in this worktree: ${listNames(missing)}. Each is a separate Git repository in the project folder, and can't be changed from this chat. If the work needs one, tell the user to open it as a separate project.`,
  ]
    .filter(Boolean)
    .join(' ');
}
