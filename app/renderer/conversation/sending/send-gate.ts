import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import type { SnapshotStore } from '../../services/snapshot-store';
import { leavingDelay, type SendFacts, waitsForRuntime } from './send-obstacles';

/** What speaks against a prompt of a chat page, for those that are on their way. */
export type SendGate = SnapshotStore<SendFacts>;

const PATIENCE_MS = 60_000;

/**
 * Lets a prompt that came too early go as soon as nothing holds it back, or says what still does. While
 * the agents themselves are on their way it waits: the page tells of that, and the user can stop it.
 */
export function passGate(gate: SendGate, patienceMs = PATIENCE_MS): Promise<void> {
  const delay = () => leavingDelay(gate.getSnapshot());
  return new Promise((resolve, reject) => {
    if (!delay()) return resolve();
    const lapse = () => {
      if (waitsForRuntime(gate.getSnapshot())) {
        timer = setTimeout(lapse, patienceMs);
        return;
      }
      stop();
      reject(new RuntimeAdmissionError(delay() ?? ''));
    };
    let timer = setTimeout(lapse, patienceMs);
    const stop = gate.subscribe(() => {
      if (delay()) return;
      clearTimeout(timer);
      stop();
      resolve();
    });
  });
}
