import { basename, dirname, join } from 'node:path';

const WORKTREE_DIRECTORY_SUFFIX = '-vostrel-worktrees';

/** Where a project's worktrees lie: beside its own folder. */
export const worktreeContainer = (projectPath: string): string =>
  join(dirname(projectPath), basename(projectPath) + WORKTREE_DIRECTORY_SUFFIX);

/** A folder that was made for a conversation, in distinction to those of the user. */
export const isMadeForConversation = (checkout: string): boolean =>
  basename(dirname(checkout)).endsWith(WORKTREE_DIRECTORY_SUFFIX);
