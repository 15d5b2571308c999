import { join } from 'node:path';
import { acquireProcessLock } from '../../../../../../base/node/process-lock';

const CHECKPOINT_LOCK_FILE = 'vostrel-checkpoint.lock';
/** What is named so belongs to one checkpoint, and the next one removes what is left of it. */
export const WORK_PREFIX = 'vostrel-checkpoint-';

/** Keeps other processes out of the repository of checkpoints until the answer is called. */
export const acquireStoreLock = (repository: string): Promise<() => Promise<void>> =>
  acquireProcessLock(join(repository, CHECKPOINT_LOCK_FILE), {
    draft: join(repository, WORK_PREFIX),
    busy: 'Another checkpoint is already running for this project.',
    stuck:
      'Checkpoint lock recovery is required; close Vostrel before removing the transition guard.',
  });
