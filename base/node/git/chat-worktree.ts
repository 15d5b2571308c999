import { basename, dirname, join } from 'node:path';

const WORKTREE_DIRECTORY_SUFFIX = '-vostrel-worktrees';

/** Where a project's worktrees lie: beside its own folder. */
export const worktreeContainer = (projectPath: string): string =>
  join(dirname(projectPath), basename(projectPath) + WORKTREE_DIRECTORY_SUFFIX);

/** The project of a worktree that lies there. */
export const projectBeside = (worktree: string): string =>
  dirname(worktree).slice(0, -WORKTREE_DIRECTORY_SUFFIX.length);

/** A folder that was made for a conversation, in distinction to those of the user. */
export const isMadeForConversation = (checkout: string): boolean =>
  basename(dirname(checkout)).endsWith(WORKTREE_DIRECTORY_SUFFIX);
