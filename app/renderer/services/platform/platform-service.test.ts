import { afterEach, describe, expect, it, vi } from 'vitest';
import type { DesktopBridge } from '../../../bridge/desktop-bridge';
import { platformService } from './platform-service';

type Offer = { [Name in keyof DesktopBridge]?: unknown };

const offer = (bridge: Offer | undefined) => vi.stubGlobal('DesktopBridge', bridge);

afterEach(() => vi.unstubAllGlobals());

describe('the bytes of a project file', () => {
  const reading = (answer: object) => {
    offer({ readProjectFileBytes: async () => answer });
    return platformService.readFile('/p/a.txt');
  };

  it.each([
    ['bytes', { success: true, data: new TextEncoder().encode('\uFEFFhé') }],
    ['base 64', { success: true, dataBase64: 'aMOp' }],
  ])('come as %s', async (_, answer) => expect(await reading(answer)).toBe('hé'));

  it.each([
    [{ success: false, error: 'Too large', code: 'TOO_LARGE', retryable: false }, 'Too large'],
    [{ success: false }, 'Failed to read file bytes'],
    [{ success: true }, 'File preview returned no bytes'],
  ])('do not come: %j', async (answer, message) => {
    const { code, retryable } = answer as { code?: string; retryable?: boolean };
    await expect(reading(answer)).rejects.toMatchObject({
      name: 'FilePreviewError',
      message,
      code,
      retryable,
    });
  });
});

it('answers in its own words where the bridge lacks an operation', async () => {
  offer({});
  expect(await platformService.stageFile('/p', 'a')).toEqual({
    success: false,
    error: 'Stage API not available',
  });
  expect(await platformService.observeTaskPullRequests([])).toMatchObject({
    code: 'sidecar_unavailable',
    observations: [],
  });
  expect(await platformService.getSessionId()).toBeNull();
  (await platformService.watchProject('/p', () => {}))();
  await expect(platformService.writeFile('/p/a', '')).rejects.toThrow('writeFile');
});

it('tells of a git action that worked, and of no other', async () => {
  const heard = vi.fn();
  window.addEventListener('vostrel:task-pr-reconcile-needed', heard);
  for (const success of [true, false]) {
    offer({ runGitAction: async () => ({ success, message: 'Done', error: 'No' }) });
    await platformService.runGitAction({ operation: 'push' });
  }
  expect(heard).toHaveBeenCalledTimes(1);
  expect(heard.mock.lastCall?.[0].detail).toEqual({ source: 'git-action', operation: 'push' });
});

it('asks whoever drives the application first, however they end a watch', async () => {
  offer({ getGitDiff: async () => ({ success: true, diff: 'real' }) });
  const end = vi.fn();
  const answers = [end, { unsubscribe: end }, undefined];
  const driver = {
    diff: 'played',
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
