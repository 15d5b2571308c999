import { expect, it, vi } from 'vitest';
import type { FileWatchEvent } from '../../../shared/channels/files';
import { watchFileAgain } from './use-file-watch';

it('begins a watch that ended once more, until the file changes again', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const ended = vi.fn();
  let tell = (_event: Partial<FileWatchEvent>) => {};
  const watchFile = vi.fn(async (_path: string, listener: (event: FileWatchEvent) => void) => {
    tell = (event) => listener(event as FileWatchEvent);
    return ended;
  });
  const changed = vi.fn();
  const stop = watchFileAgain({ watchFile }, '/a', changed);
  const settle = () => vi.advanceTimersByTimeAsync(250);
  await settle();
  // The file may have changed before the watch began.
  expect(changed).toHaveBeenCalledTimes(1);

  tell({ kind: 'stopped', error: 'Gone' });
  await settle();
  expect([watchFile, ended, changed].map(({ mock }) => mock.calls.length)).toEqual([2, 1, 3]);
  tell({ kind: 'stopped', error: '' });
  await settle();
  expect(watchFile).toHaveBeenCalledTimes(2);

  tell({ kind: 'change' });
  tell({ kind: 'stopped', error: '' });
  await settle();
  expect(watchFile).toHaveBeenCalledTimes(3);

  // A watch that opens too late is ended at once, and says nothing more.
  tell({ kind: 'change' });
  watchFile.mockRejectedValueOnce(new Error('No'));
  tell({ kind: 'stopped', error: '' });
  await settle();
  const told = changed.mock.calls.length;
  const endings = ended.mock.calls.length;
  const late = watchFileAgain({ watchFile }, '/b', changed);
  late();
  stop();
  await settle();
  expect(ended.mock.calls.length).toBe(endings + 2);
  expect(changed).toHaveBeenCalledTimes(told);
  vi.useRealTimers();
});
