/*
 * Runs the host operation client against a simulated cloud service. Most tests queue the host's
 * answers in the order in which the client will ask for them, then check the returned result or
 * the operations that were sent. They cover error messages, the event for an unavailable host,
 * reading in parts, Git payloads, publish receipts and repeated workspace setup.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../service-fixture';
import { failure, result, stubHostResponses } from './host-fixture';
import { hostOperationClient } from './host-operation-client';
import { HOST_UNAVAILABLE_EVENT } from './run-host-operation';

beforeEach(() => vi.useFakeTimers());
// Restores the real timers and the stubbed globals, so that no test sees the stubs of the one
// before it.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('hostOperationClient after a failure on the host', () => {
  // The three cases are an error without a message, where the text is built from the code; an
  // error whose message is trimmed; and a response with neither error nor result, which gives the
  // fallback of the operation.
  it.each([
    [failure('NOT_FOUND'), 'Git status failed. (NOT_FOUND)'],
    [failure('CONFLICT', { message: ' Busy. ' }), 'Busy.'],
    [{ response: {} }, 'Git branches returned an unsupported result.'],
  ])('returns the error message for %j', async (answer, error) => {
    stubHostResponses([answer]);
    expect(await hostOperationClient.listGitBranches('c')).toEqual({ success: false, error });
  });

  it.each([
    ['offline', 1],
    ['connected', 0],
  ])(
    'reports the host as unavailable only if the service confirms that the host is offline (status from the service: %s)',
    async (status, count) => {
      const listener = vi.fn();
      window.addEventListener(HOST_UNAVAILABLE_EVENT, listener);
      // The code `HOST_OFFLINE` alone is not enough for the event. The stub answers the request
      // for the chat with `status`, and that decides.
      const { conversation } = stubHostResponses([failure('HOST_OFFLINE')], status);
      const view = await hostOperationClient.readGitActionView('c');
      // Removed before the assertions, so that a failing one does not leave the listener on the
      // window.
      window.removeEventListener(HOST_UNAVAILABLE_EVENT, listener);
      expect(listener).toHaveBeenCalledTimes(count);
      // The fixture sends `retryable: false`, so this also shows that an offline host counts as
      // retryable whatever the response says.
      expect(view).toMatchObject({ success: false, code: 'HOST_OFFLINE', retryable: true });
      if (count > 0) expect(view).toMatchObject({ conversation });
    },
  );
});

describe('hostOperationClient.readProjectText', () => {
  // The text length equals the byte count only for single-byte characters, which are also all that
  // `btoa` accepts.
  const chunk = (text: string, facts: object = {}) =>
    result({ dataBase64: btoa(text), bytesRead: text.length, ...facts });

  it('reads a file in several parts, and requests the same version for each', async () => {
    const { operations } = stubHostResponses([
      result({ size: 5, modifiedAt: 7 }),
      chunk('tot'),
      chunk('al', { complete: true }),
    ]);
    expect(await hostOperationClient.readProjectText('c', 'a.txt')).toBe('total');
    // Skips the first operation, which is the stat. The second offset is 3 because the first part,
    // `tot`, has three bytes.
    expect(
      operations()
        .slice(1)
        .map(({ payload }) => payload),
    ).toEqual([
      expect.objectContaining({ offset: 0, expectedSize: 5, expectedModifiedAt: 7 }),
      expect.objectContaining({ offset: 3 }),
    ]);
  });

  // An empty part is fine for a file of size 0, but an error for one of size 2. The last case
  // sends the size as a text, which does not count as a number.
  it.each([
    [[result({ size: 0, modifiedAt: 1 }), chunk('')], ''],
    [[result({ size: 2, modifiedAt: 1 }), chunk('')], 'empty chunk before completion'],
    [[result({ size: 2, modifiedAt: 1 }), failure('STALE_STATE')], 'STALE_STATE'],
    [[failure('INTERNAL', { safeDetails: 'EISDIR' })], 'This folder is on another computer.'],
    [[result({ size: '2' })], 'File stat returned an unsupported result.'],
  ])('returns an empty file or throws the right error (case %#)', async (answers, expected) => {
    stubHostResponses(answers);
    const text = hostOperationClient.readProjectText('c', 'a.txt');
    // The empty text marks the case that succeeds, so it takes the other branch.
    if (expected) await expect(text).rejects.toThrow(expected);
    else expect(await text).toBe('');
  });
});

it('revertFile tells the host whether the file is untracked', async () => {
  // Each call takes one answer from the queue, hence two.
  const { operations } = stubHostResponses([result({ success: true }), result({ success: true })]);
  await hostOperationClient.revertFile('c', 'known.txt');
  await hostOperationClient.revertFile('c', 'new.txt', 'untracked');
  expect(operations().map(({ payload }) => payload)).toEqual([
    { filePath: 'known.txt', mode: 'unstaged' },
    { filePath: 'new.txt', mode: 'untracked' },
  ]);
});

// The branch `develop` is refused only with the source `vostrel`; the last case lacks the commit.
it.each([
  [{ sourceProvider: 'vostrel', forgeProjectId: 'f', branch: 'main', expectedSha: 's' }, true],
  [{ sourceProvider: 'vostrel', forgeProjectId: 'f', branch: 'develop', expectedSha: 's' }, false],
  [{ repositoryFullName: 'a/b', branch: 'develop', expectedSha: 's' }, true],
  [{ repositoryFullName: 'a/b', branch: 'develop' }, false],
])(
  'publishCloudSource succeeds only with a complete response from the host: %j',
  async (receipt, success) => {
    stubHostResponses([result(receipt)]);
    expect(await hostOperationClient.publishCloudSource('c')).toMatchObject({ success });
  },
);

it('provisionOwnerHostedWorkspace uses the same action ID for each attempt, so that it creates one worktree', async () => {
  // The first attempt fails and the second succeeds. The request for the chat after the success
  // takes no answer from this queue.
  const { operations } = stubHostResponses([failure('INTERNAL'), result({ ok: true })]);
  expect(await hostOperationClient.provisionOwnerHostedWorkspace('c')).toMatchObject({
    success: false,
    conversation: null,
  });
  expect(await hostOperationClient.provisionOwnerHostedWorkspace('c')).toMatchObject({
    success: true,
  });
  expect(operations().map(({ action_id }) => action_id)).toEqual([
    'provision-worktree-c',
    'provision-worktree-c',
  ]);
});

it('an operation on the host’s computer throws an error if the cloud service refuses to forward it', async () => {
  // Here the HTTP request itself is refused, so the promise rejects. An error reported by the host
  // would come back as a result with `success: false`.
  stubCloudService(() => createServiceResponse({ detail: 'You have no access.' }, 403));
  await expect(hostOperationClient.readGitDiff('c')).rejects.toThrow('You have no access.');
});
