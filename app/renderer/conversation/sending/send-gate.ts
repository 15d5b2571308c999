import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import type { SnapshotStore } from '../../services/snapshot-store';
import { leavingDelay, type SendFacts, waitsForRuntime } from './send-obstacles';

/** Everything that may keep the prompts of a chat page from being sent. Waiting prompts follow its changes. */
export type SendGate = SnapshotStore<SendFacts>;

const TIMEOUT_MS = 60_000;

/**
 * Waits until nothing delays a prompt anymore, or rejects with the remaining reason after a timeout. There is no
 * timeout while the agent runtime is starting: the page says so, and the user can stop the prompt.
 */
export function passGate(gate: SendGate, timeoutMs = TIMEOUT_MS): Promise<void> {
  const getDelayReason = () => leavingDelay(gate.getSnapshot());
  return new Promise((resolve, reject) => {
    if (!getDelayReason()) return resolve();
    const handleTimeout = () => {
      if (waitsForRuntime(gate.getSnapshot())) {
        timer = setTimeout(handleTimeout, timeoutMs);
        return;
      }
      stop();
      reject(new RuntimeAdmissionError(getDelayReason() ?? ''));
    };
    let timer = setTimeout(handleTimeout, timeoutMs);
    const stop = gate.subscribe(() => {
      if (getDelayReason()) return;
      clearTimeout(timer);
      stop();
      resolve();
    });
  });
}
