import { AsyncLocalStorage } from 'node:async_hooks';
import { canonicalPathKey } from '../canonical-path';

/** The last operation that was asked for on each checkout; gone once none is left. */
const projectGitLocks = new Map<string, Promise<unknown>>();

interface Hold {
  key: string;
  isOver: boolean;
}

/** What the running flow has taken; it may still run when a hold is over. */
const holds = new AsyncLocalStorage<readonly Hold[]>();

/**
 * Runs the operations on one checkout one after another, in the order in which they were asked for.
 * Worktrees of one repository are checkouts of their own; to hold all of them, name the repository's
 * common git folder.
 */
export async function withProjectGitLock<Result>(
  projectPath: string,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  const key = canonicalPathKey(projectPath);
  const own = holds.getStore() ?? [];
  // It would wait for itself.
  if (own.some((hold) => hold.key === key && !hold.isOver)) {
    throw new Error(`This step already holds the git lock of ${projectPath}.`);
  }

  const before = projectGitLocks.get(key) ?? Promise.resolve();
  const hold: Hold = { key, isOver: false };
  const running = before.then(() => holds.run([...own, hold], operation));
  const settled = running.then(
    () => {},
    () => {},
  );
  projectGitLocks.set(key, settled);
  try {
    return await running;
  } finally {
    hold.isOver = true;
    if (projectGitLocks.get(key) === settled) projectGitLocks.delete(key);
  }
}
