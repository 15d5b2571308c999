/*
 * Drives the file watcher against a fake platform and fake timers, where `sendEvent` reaches the
 * listener of the latest watch that opened. The steps share one watcher and its call counts, so
 * their order matters.
 */
import { expect, it, vi } from 'vitest';
import type { FileWatchEvent } from '../../../shared/channels/files';
import { watchFileWithRetry } from './use-file-watch';

it('watchFileWithRetry gives up if a restarted file watcher stops again without having reported a change', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const ended = vi.fn();
  let sendEvent = (_event: Partial<FileWatchEvent>) => {};
  const watchFile = vi.fn(async (_path: string, listener: (event: FileWatchEvent) => void) => {
    sendEvent = (event) => listener(event as FileWatchEvent);
    return ended;
  });
  const changed = vi.fn();
  const stop = watchFileWithRetry({ watchFile }, '/a', changed);
  const settle = () => vi.advanceTimersByTimeAsync(250);
  await settle();
  expect(changed).toHaveBeenCalledTimes(1);

  sendEvent({ kind: 'stopped', error: 'Gone' });
  await settle();
  // The restart is the second `watchFile` call. `changed` ran on opening, on the stop and on
  // reopening, which makes 3.
  expect([watchFile, ended, changed].map(({ mock }) => mock.calls.length)).toEqual([2, 1, 3]);
  sendEvent({ kind: 'stopped', error: '' });
  await settle();
  expect(watchFile).toHaveBeenCalledTimes(2);

  sendEvent({ kind: 'change' });
  sendEvent({ kind: 'stopped', error: '' });
  await settle();
  expect(watchFile).toHaveBeenCalledTimes(3);

  sendEvent({ kind: 'change' });
  // The restart rejects after using up the only retry, so no further attempt follows.
  watchFile.mockRejectedValueOnce(new Error('No'));
  sendEvent({ kind: 'stopped', error: '' });
  await settle();
  const told = changed.mock.calls.length;
  const endings = ended.mock.calls.length;
  const stopWhileStarting = watchFileWithRetry({ watchFile }, '/b', changed);
  stopWhileStarting();
  stop();
  await settle();
  // One call closes the `/b` watch once its promise resolves, the other comes from `stop()`.
  expect(ended.mock.calls.length).toBe(endings + 2);
  expect(changed).toHaveBeenCalledTimes(told);
  vi.useRealTimers();
});
