import { AsyncLocalStorage } from 'node:async_hooks';
import { KeyedQueue } from '../../common/keyed-queue';
import { canonicalPathKey } from '../canonical-path';
import { repairCheckoutAfterPowerCut } from './power-cut-repair';
import { restoreStagedFilesAfterCrash } from './restage-files';
import { removeStaleGitLocks } from './stale-locks';

const checkouts = new KeyedQueue();

interface Hold {
  key: string;
  isOver: boolean;
}

/** The locks that the current asynchronous operation has acquired. Released locks stay in the list, marked as such. */
const currentLocks = new AsyncLocalStorage<readonly Hold[]>();

/**
 * Runs operations on the same checkout one after the other, in the order of the calls. Each worktree is a checkout of
 * its own. To lock all worktrees of a repository, pass its common git folder. Before an operation begins, this function
 * repairs damage by a power cut, removes the lock files of killed git processes, and stages the files again that a
 * killed process had unstaged.
 */
export async function withProjectGitLock<Result>(
  projectPath: string,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  const key = canonicalPathKey(projectPath);
  const heldLocks = currentLocks.getStore() ?? [];
  // Throws an error, because an operation that waits for its own lock would wait forever.
  if (heldLocks.some((hold) => hold.key === key && !hold.isOver)) {
    throw new Error(
      `Deadlock: an operation that already holds the git lock of ${projectPath} tried to acquire it again.`,
    );
  }

  // If the operation starts other work without awaiting it, that work may continue after the lock has been released.
  // `isOver` then shows that the work has to acquire the lock again.
  const hold: Hold = { key, isOver: false };
  try {
    return await checkouts.run(key, async () => {
      await repairCheckoutAfterPowerCut(projectPath);
      await removeStaleGitLocks(projectPath);
      await restoreStagedFilesAfterCrash(projectPath);
      return currentLocks.run([...heldLocks, hold], operation);
    });
  } finally {
    hold.isOver = true;
  }
}
