/*
 * Tests `platformService` against stubbed globals: reading files, the results when an operation is
 * missing, the event after a git action, and the replacement of operations by a test driver. The
 * service looks up the bridge and the driver at each call, so a stub set inside a test takes
 * effect although the service was imported earlier. All globals are restored after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { DesktopBridge } from '../../../bridge/desktop-bridge';
import { platformService } from './platform-service';

type BridgeStub = { [Name in keyof DesktopBridge]?: unknown };

const stubDesktopBridge = (bridge: BridgeStub | undefined) =>
  vi.stubGlobal('DesktopBridge', bridge);

afterEach(() => vi.unstubAllGlobals());

describe('platformService.readFile', () => {
  const reading = (answer: object) => {
    stubDesktopBridge({ readProjectFileBytes: async () => answer });
    return platformService.readFile('/p/a.txt');
  };

  // Both answers hold the same text in UTF-8. The first also starts with a byte order mark, which
  // must not appear in the result.
  it.each([
    ['a byte array', { success: true, data: new TextEncoder().encode('\uFEFFhé') }],
    ['base64 text', { success: true, dataBase64: 'aMOp' }],
  ])('returns the text of a file if the main process sends the content as %s', async (_, answer) =>
    expect(await reading(answer)).toBe('hé'),
  );

  // The last case reports success but carries no content, which must be an error too rather than
  // an empty file.
  it.each([
    [{ success: false, error: 'Too large', code: 'TOO_LARGE', retryable: false }, 'Too large'],
    [{ success: false }, 'Failed to read file bytes'],
    [{ success: true }, 'File preview returned no bytes'],
  ])('throws an error with the reason if the response is %j', async (answer, message) => {
    const { code, retryable } = answer as { code?: string; retryable?: boolean };
    await expect(reading(answer)).rejects.toMatchObject({
      name: 'FilePreviewError',
      message,
      code,
      retryable,
    });
  });
});

it('platformService reports a failure for operations that the main process doesn’t offer', async () => {
  stubDesktopBridge({});
  expect(await platformService.stageFile('/p', 'a')).toEqual({
    success: false,
    error: 'Stage API not available',
  });
  expect(await platformService.observeTaskPullRequests([])).toMatchObject({
    code: 'sidecar_unavailable',
    observations: [],
  });
  expect(await platformService.getSessionId()).toBeNull();
  // Without `watchProject`, the result must still be a function that can be called.
  (await platformService.watchProject('/p', () => {}))();
  // `writeFile` has no message for a missing operation, so it rejects with an error that names the
  // operation.
  await expect(platformService.writeFile('/p/a', '')).rejects.toThrow('writeFile');
});

it('platformService notifies the window of a git action only if the action has succeeded', async () => {
  const listener = vi.fn();
  window.addEventListener('vostrel:task-pr-reconcile-needed', listener);
  for (const success of [true, false]) {
    stubDesktopBridge({ runGitAction: async () => ({ success, message: 'Done', error: 'No' }) });
    await platformService.runGitAction({ operation: 'push' });
  }
  expect(listener).toHaveBeenCalledTimes(1);
  expect(listener.mock.lastCall?.[0].detail).toEqual({ source: 'git-action', operation: 'push' });
});

it('an automated test can replace the operations of platformService', async () => {
  stubDesktopBridge({ getGitDiff: async () => ({ success: true, diff: 'real' }) });
  const end = vi.fn();
  // The three forms in which a driver may answer a subscription. Two of them lead to `end`, and
  // `undefined` must give a function that does nothing.
  const answers = [end, { unsubscribe: end }, undefined];
  const driver = {
    diff: 'played',
    // Reads `this.diff`, so the test fails if the service calls the function detached from its
    // driver.
    getGitDiff() {
      return { success: true, diff: this.diff };
    },
    readFile: async (path: string) => `text of ${path}`,
    closeWireframePreview: (previewId: string) => ({ success: true, previewId }),
    watchFile: () => answers.shift(),
  };
  vi.stubGlobal('__VOSTREL_E2E_PLATFORM__', driver);
  expect(await platformService.getGitDiff('/p')).toMatchObject({ diff: 'played' });
  expect(await platformService.readFile('/p/a')).toBe('text of /p/a');
  expect(await platformService.closeWireframePreview('w')).toMatchObject({ previewId: 'w' });
  while (answers.length > 0) (await platformService.watchFile('/p/a', () => {}))();
  expect(end).toHaveBeenCalledTimes(2);
});
