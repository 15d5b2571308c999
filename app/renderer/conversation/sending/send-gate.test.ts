import { expect, it, vi } from 'vitest';
import { createSnapshotStore } from '../../services/snapshot-store';
import { passGate } from './send-gate';
import type { SendFacts } from './send-obstacles';

it('lets an early prompt go once nothing holds it back, and says in the end what still does', async () => {
  const gate = createSnapshotStore<SendFacts>({ areSettingsLoading: true });
  const passed = vi.fn();
  const passing = passGate(gate).then(passed);
  gate.publish({ isLoadingChat: true });
  await Promise.resolve();
  expect(passed).not.toHaveBeenCalled();
  gate.publish({});
  await passing;
  gate.publish({ isLoadingChat: true });
  await expect(passGate(gate, 1)).rejects.toThrow('Loading this conversation. Please wait.');
});
