/*
 * Checks with fake timers when an account's query client repeats a failed query, and what
 * `isFailing` reports meanwhile. The observers must be subscribed, because only then do they fetch
 * and run the refetch interval.
 */
import { QueryObserver } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiResponseError } from '../session/api-error';
import { createAccountQueryClient, isFailing } from './account-query-client';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  [new Error('Cloud read timed out.'), 'there'],
  [new ApiResponseError('Not now', 503), 'there'],
  [new ApiResponseError('Too many requests', 429), 'there'],
  [new ApiResponseError('Not yours', 403), undefined],
])(
  'a query is repeated after a failure without a response, but not after a refusal: %s',
  async (failure, data) => {
    const queryFn = vi.fn().mockRejectedValueOnce(failure).mockResolvedValue('there');
    const observer = new QueryObserver(createAccountQueryClient('ada'), {
      queryKey: ['any'],
      queryFn,
    });
    const stop = observer.subscribe(() => {});
    // Leaves time for three intervals of 5 seconds. The repeat after the first one succeeds and
    // ends the interval, so two calls are expected, not four. A 403 is never repeated.
    await vi.advanceTimersByTimeAsync(15_000);
    expect(observer.getCurrentResult().data).toBe(data);
    expect(queryFn).toHaveBeenCalledTimes(data ? 2 : 1);
    stop();
  },
);

it('isFailing returns true while a failed query is being repeated', async () => {
  // The second request never settles, which holds the query in the middle of its repeat.
  const queryFn = vi
    .fn()
    .mockRejectedValueOnce(new Error('Away'))
    .mockReturnValue(new Promise(() => {}));
  const options = { queryKey: ['any'], queryFn };
  const client = createAccountQueryClient('ada');
  const observer = new QueryObserver(client, options);
  const stop = observer.subscribe(() => {});
  expect(isFailing(observer.getCurrentResult())).toBe(false);
  await vi.advanceTimersByTimeAsync(6000);
  expect(observer.getCurrentResult()).toMatchObject({ isFetching: true, isPending: true });
  expect(isFailing(observer.getCurrentResult())).toBe(true);
  // A new observer of the same query has seen no failure since it was created, so the pending
  // state counts as a first load.
  expect(isFailing(new QueryObserver(client, options).getCurrentResult())).toBe(false);
  stop();
});
