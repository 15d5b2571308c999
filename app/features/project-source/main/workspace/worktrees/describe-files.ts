import { join } from 'node:path';
import { hasGitEntry, isMadeForConversation } from '../../../../../../base/node/git';
import { listInnerRepositories } from '../../publishing/inner-repository';
import { readablePath } from '../checkpoints/checkpoint-git';
import { readCarriedChanges } from './carried-changes';

const MOST_NAMES = 30;

function listNames(names: readonly string[]): string {
  const others = names.length - MOST_NAMES;
  const listed = names.slice(0, MOST_NAMES).join(', ');
  return others > 0 ? `${listed} and ${others} more` : listed;
}

/**
 * What an agent has to know of the files in a chat's worktree: which ones its user has begun himself, and
 * which of the project's are not there. Empty for nothing.
 */
export async function describeFiles(worktree: string, project: string): Promise<string> {
  if (!isMadeForConversation(worktree)) return '';
  const carried = [...(await readCarriedChanges(worktree)).keys()].map(readablePath);
  const inner = await listInnerRepositories(project);
  const missing = inner.filter((path) => !hasGitEntry(join(worktree, path)));
  return [
    carried.length > 0 &&
      `The user's own uncommitted changes: ${listNames(carried)}. When you commit, leave them out, but for what your work has changed or needs.`,
    missing.length > 0 &&
      `Not here: ${listNames(missing)}. Each is a Git repository of its own in the project's folder, and can't be changed from this chat. If the work needs one, say that the user can open it as a project of its own.`,
  ]
    .filter(Boolean)
    .join(' ');
}
