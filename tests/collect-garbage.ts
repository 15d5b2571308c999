import { setImmediate as nextTask } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/**
 * Runs the garbage collector. Waits for a new task first, because objects that were created in the current one aren't
 * collected yet.
 */
export async function collectGarbage(): Promise<void> {
  setFlagsFromString('--expose-gc');
  await nextTask();
  runInNewContext('gc')();
}
