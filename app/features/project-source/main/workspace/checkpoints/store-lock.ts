import { join } from 'node:path';
import { acquireProcessLock } from '../../../../../../base/node/process-lock';

const CHECKPOINT_LOCK_FILE = 'vostrel-checkpoint.lock';
/** The prefix of a checkpoint's temporary files. If any are left, the next checkpoint deletes them. */
export const WORK_PREFIX = 'vostrel-checkpoint-';

/** Locks the repository of checkpoints against other processes, and returns a function that releases the lock. */
export const lockCheckpointRepository = (repository: string): Promise<() => Promise<void>> =>
  acquireProcessLock(join(repository, CHECKPOINT_LOCK_FILE), {
    temporaryPathPrefix: join(repository, WORK_PREFIX),
    busyMessage: 'Another checkpoint is already running for this project.',
    releaseFailedMessage:
      'Checkpoint lock recovery is required; close Vostrel before removing the transition guard.',
  });
