/*
 * Checks that waitUntilSendable holds a prompt until the published conditions contain no delay
 * reason, and that its timeout rejects with the current reason, except while the agent runtime is
 * starting.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSnapshotStore } from '../../services/snapshot-store';
import { waitUntilSendable } from './send-gate';
import type { SendConditions } from './send-obstacles';

it('delays a prompt as long as the agent runtime is starting', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const starting = { status: 'starting', isAvailable: false, composerMessage: null };
  const place = { runtimeAvailability: starting } as SendConditions['place'];
  const gate = createSnapshotStore<SendConditions>({ place });
  const passed = vi.fn();
  const passing = waitUntilSendable(gate).then(passed);
  // Ten times the default timeout of 60 seconds, so the timer expires and restarts repeatedly
  // without rejecting.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(passed).not.toHaveBeenCalled();
  gate.publish({});
  await passing;
});

it('waits until the chat is ready before sending a prompt, and reports the reason if that takes too long', async () => {
  const gate = createSnapshotStore<SendConditions>({ areSettingsLoading: true });
  const passed = vi.fn();
  const passing = waitUntilSendable(gate).then(passed);
  // Replaces one delay reason with another, so the prompt must still wait although the settings
  // are no longer loading.
  gate.publish({ isLoadingChat: true });
  await Promise.resolve();
  expect(passed).not.toHaveBeenCalled();
  gate.publish({});
  await passing;
  gate.publish({ isLoadingChat: true });
  await expect(waitUntilSendable(gate, 1)).rejects.toThrow(
    'Loading this conversation. Please wait.',
  );
});
