/*
 * Checks that a fresh copy of the module, as after a restart, reads back the file checks that an
 * earlier copy stored.
 */
import { expect, it, vi } from 'vitest';

it('didFileExistAtLastCheck still returns the results of earlier file checks after a restart', async () => {
  const first = await import('./found-project-files');
  first.recordFileCheck('/p a.ts', true);
  first.recordFileCheck('/p b.ts', true);
  first.recordFileCheck('/p b.ts', false);
  // Saving waits for an idle moment.
  await vi.waitFor(() =>
    expect(localStorage.getItem('vostrel.foundFiles.v1')).toContain('/p a.ts'),
  );

  vi.resetModules();
  const { didFileExistAtLastCheck } = await import('./found-project-files');
  expect(['/p a.ts', '/p b.ts'].map(didFileExistAtLastCheck)).toEqual([true, false]);
});
