import { basename, dirname, join } from 'node:path';

const WORKTREE_DIRECTORY_SUFFIX = '-vostrel-worktrees';

/** Returns the folder that contains a project's worktrees. It lies next to the project folder. */
export const getWorktreesFolder = (projectPath: string): string =>
  join(dirname(projectPath), basename(projectPath) + WORKTREE_DIRECTORY_SUFFIX);

/** Returns the project folder of a worktree that was created for a chat. */
export const getProjectFolderOfWorktree = (worktree: string): string =>
  dirname(worktree).slice(0, -WORKTREE_DIRECTORY_SUFFIX.length);

/** Returns whether a checkout is a worktree that was created for a chat, not one that the user has created. */
export const isChatWorktree = (checkout: string): boolean =>
  basename(dirname(checkout)).endsWith(WORKTREE_DIRECTORY_SUFFIX);
