import type { ShellPower, Unsubscribe } from '../../../shell';

const SETTLING_MS = 250;

/** Connections that died while the computer slept are looked after as soon as it wakes. */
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
    isRecovering = false;
  };
  const stopListening = power.on('resume', () => {
    if (isRecovering || timer) return;
    timer = setTimeout(recover, SETTLING_MS);
  });
  return () => {
    if (timer) clearTimeout(timer);
    stopListening();
  };
}
