import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import type { SnapshotStore } from '../../services/snapshot-store';
import { getSendDelayReason, mustWaitForRuntime, type SendConditions } from './send-obstacles';

/**
 * The current reasons why prompts of a chat page can't be sent yet. Prompts that are waiting subscribe to changes of
 * these reasons.
 */
export type SendConditionsStore = SnapshotStore<SendConditions>;

const TIMEOUT_MS = 60_000;

/**
 * Waits until the prompt can be sent. After a timeout, rejects with the reason for the delay. While the agent runtime
 * is starting, there is no timeout, because the page shows this state and the user can cancel.
 */
export function waitUntilSendable(
  conditions: SendConditionsStore,
  timeoutMs = TIMEOUT_MS,
): Promise<void> {
  const getDelayReason = () => getSendDelayReason(conditions.getSnapshot());
  if (!getDelayReason()) return Promise.resolve();
  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout>;
    const startTimeout = () => {
      timer = setTimeout(() => {
        if (mustWaitForRuntime(conditions.getSnapshot())) return startTimeout();
        unsubscribe();
        reject(new RuntimeAdmissionError(getDelayReason() ?? ''));
      }, timeoutMs);
    };
    const unsubscribe = conditions.subscribe(() => {
      if (getDelayReason()) return;
      clearTimeout(timer);
      unsubscribe();
      resolve();
    });
    startTimeout();
  });
}
