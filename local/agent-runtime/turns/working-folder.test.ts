/*
 * Runs a folder request against fake timers and a stub that replies after the given delay with no
 * outcome, which counts as a refusal without retries. A reply after 1000 ms comes before the 3000
 * ms notice timer, so there is no message; with 60,000 ms the timer fires once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CloudRequests } from '../cloud/cloud-requests';
import type { PermittedFolders } from '../tools/project-paths';
import { WorkingFolder } from './working-folder';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it.each([
  [1000, 0],
  [60_000, 1],
])(
  'if it takes %i ms to prepare a chat’s folder, the user gets %i messages about the delay',
  async (ms, count) => {
    const json = () => new Promise((resolve) => setTimeout(() => resolve({ response: {} }), ms));
    const binding = { folder: '/shop', project: '/shop' };
    const requests = { json } as unknown as CloudRequests;
    const workingFolder = new WorkingFolder(
      'c',
      binding,
      requests,
      {} as PermittedFolders,
      new Set(),
      false,
    );
    const progress = vi.fn();
    // The assertion is attached before the clock moves, so that the rejection already has a
    // handler when it occurs.
    const refused = expect(
      workingFolder.prepare(new AbortController().signal, progress, null),
    ).rejects.toThrow('Nothing was changed');
    await vi.advanceTimersByTimeAsync(100_000);
    await refused;
    expect(progress).toHaveBeenCalledTimes(count);
  },
);
