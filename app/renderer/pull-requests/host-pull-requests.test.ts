/*
 * Checks which requests `hostPullRequests` sends to a host and how it treats failures, using
 * prepared responses and a fake clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { failure, result, stubHostResponses } from '../services/cloud/host-operations/host-fixture';
import { hostPullRequests } from './host-pull-requests';

// With a fake clock, the pause before a retry takes no real time.
beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('hostPullRequests', () => {
  it('requests each pull request once, and tries again after a failure', async () => {
    const pullRequest = { number: 3, url: 'https://git.example/3' };
    const { operations } = stubHostResponses([
      failure('DEADLINE_EXCEEDED'),
      result({ success: true, pullRequests: [pullRequest, { number: 4 }], failedNumbers: [9] }),
    ]);
    // Of these five entries only 3 may be requested: the duplicate is merged, and zero, negative
    // numbers and fractions are dropped.
    const listed = hostPullRequests.listRepositoryPullRequests('c', [3, 3, 0, -1, 2.5]);
    await vi.advanceTimersByTimeAsync(1000);
    // The answer also mentions 4 and 9, which weren't requested, and neither may appear here. The
    // missing title and state are filled in.
    expect(await listed).toMatchObject({
      success: true,
      pullRequests: [{ ...pullRequest, title: 'PR #3', state: 'open' }],
      failedNumbers: [],
    });
    const [first, second] = operations();
    expect(first?.payload).toEqual({ numbers: [3] });
    // A retry is a new action with its own ID.
    expect(second?.action_id).not.toBe(first?.action_id);
  });

  it("doesn't try again if the host asks for a long pause", async () => {
    const { operations } = stubHostResponses([failure('HOST_OFFLINE', { retryAfterMs: 6000 })]);
    // The clock isn't advanced, so waiting for a retry would leave this call hanging.
    const details = await hostPullRequests.getRepositoryPullRequestDetails('c', 1);
    expect(details.success).toBe(false);
    expect(operations()).toHaveLength(1);
  });
});
