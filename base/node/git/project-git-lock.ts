import { AsyncLocalStorage } from 'node:async_hooks';
import { InTurn } from '../../common/in-turn';
import { canonicalPathKey } from '../canonical-path';
import { removeDeadLocks } from './dead-locks';
import { mendAfterCut } from './mend-after-cut';
import { stageLeftOver } from './staged-again';

const checkouts = new InTurn();

interface Hold {
  key: string;
  isOver: boolean;
}

/** What the running flow has taken; it may still run when a hold is over. */
const holds = new AsyncLocalStorage<readonly Hold[]>();

/**
 * Runs the operations on one checkout one after another, in the order in which they were asked for.
 * Worktrees of one repository are checkouts of their own; to hold all of them, name the repository's
 * common git folder. What a git that was killed has left locked is free again when the operation begins, and
 * what was staged is so again.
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

  const hold: Hold = { key, isOver: false };
  try {
    return await checkouts.run(key, async () => {
      await mendAfterCut(projectPath);
      await removeDeadLocks(projectPath);
      await stageLeftOver(projectPath);
      return holds.run([...own, hold], operation);
    });
  } finally {
    hold.isOver = true;
  }
}
