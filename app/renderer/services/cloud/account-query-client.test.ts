import { QueryObserver } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiResponseError } from '../session/api-error';
import { createAccountQueryClient } from './account-query-client';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  [new Error('Cloud read timed out.'), 'there'],
  [new ApiResponseError('Not now', 503), 'there'],
  [new ApiResponseError('Too many requests', 429), 'there'],
  [new ApiResponseError('Not yours', 403), undefined],
])('asks again for what got no answer, and takes a refusal: %s', async (failure, data) => {
  const queryFn = vi.fn().mockRejectedValueOnce(failure).mockResolvedValue('there');
  const observer = new QueryObserver(createAccountQueryClient('ada'), {
    queryKey: ['any'],
    queryFn,
  });
  const stop = observer.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(15_000);
  expect(observer.getCurrentResult().data).toBe(data);
  expect(queryFn).toHaveBeenCalledTimes(data ? 2 : 1);
  stop();
});
