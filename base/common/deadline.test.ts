/*
 * Checks how pending operations end through an abort or a timeout, and that the error given as the
 * reason or message reaches the caller.
 */
import { once } from 'node:events';
import { expect, it, vi } from 'vitest';
import { collectGarbage } from '../../tests/collect-garbage';
import { createSignalWithTimeout, withAbortSignal, withDeadline } from './deadline';

/**
 * Never settles, so a call that waits for it can only end through its signal or deadline.
 */
const never = () => new Promise<never>(() => {});

it("withAbortSignal doesn't start the operation if the signal is aborted before the call or in the same tick", async () => {
  const operation = vi.fn();
  const before = AbortSignal.abort(new Error('gone'));
  await expect(withAbortSignal(operation, before)).rejects.toThrow('gone');

  const controller = new AbortController();
  const call = withAbortSignal(operation, controller.signal);
  // Aborts in the same tick as the call, so the operation must not be started synchronously.
  controller.abort(new Error('changed my mind'));
  await expect(call).rejects.toThrow('changed my mind');
  expect(operation).not.toHaveBeenCalled();
});

it("withDeadline aborts the operation's signal and rejects with an error if the operation takes too long", async () => {
  let seen: AbortSignal | undefined;
  const call = withDeadline(
    (signal) => {
      seen = signal;
      return never();
    },
    5,
    'Took too long.',
  );
  await expect(call).rejects.toThrow('Took too long.');
  expect(seen?.aborted).toBe(true);
});

it('withDeadline returns a result that arrives in time, but rejects if the parent signal aborts first', async () => {
  const parent = new AbortController();
  // The deadline of a minute is far away, so only the parent's abort can cause this rejection.
  const call = withDeadline(never, 60_000, 'Took too long.', parent.signal);
  parent.abort(new Error('The window closed.'));
  await expect(call).rejects.toThrow('The window closed.');
  await expect(withDeadline(async () => 7, 60_000, 'Took too long.')).resolves.toBe(7);
});

it('createSignalWithTimeout returns a signal that aborts even after a garbage collection', async () => {
  const signal = createSignalWithTimeout(new AbortController().signal, 100);
  await collectGarbage();
  // The signal may already have aborted during the collection, and waiting for a past event would
  // never end.
  if (!signal.aborted) await once(signal, 'abort');
});
