/*
 * Turns resume events into delayed recovery calls, with at most one pending or running at a time;
 * the returned function ends the subscription and cancels a pending call.
 */
import type { ShellPower, Unsubscribe } from '../../../shell';

const RECOVERY_DELAY_MS = 250;

/** Calls `recoverLinks` shortly after the computer has woken from sleep, because connections may have been lost. */
export function setupBackendWakeRecovery(
  power: Pick<ShellPower, 'on'>,
  recoverLinks: () => Promise<void>,
): Unsubscribe {
  let timer: NodeJS.Timeout | null = null;
  let isRecovering = false;

  const recover = async () => {
    timer = null;
    isRecovering = true;
    console.info('[backend-wake] System resumed; requesting runtime recovery.');
    try {
      await recoverLinks();
    } catch (error) {
      console.warn(
        '[backend-wake] Recovery request failed; existing supervision remains active.',
        error,
      );
    }
    // Reached after a failure too, since the catch absorbs it; otherwise later resumes would be
    // ignored.
    isRecovering = false;
  };
  const stopListening = power.on('resume', () => {
    // Drops resumes that arrive during the delay or a running recovery.
    if (isRecovering || timer) return;
    timer = setTimeout(recover, RECOVERY_DELAY_MS);
  });
  return () => {
    if (timer) clearTimeout(timer);
    stopListening();
  };
}
