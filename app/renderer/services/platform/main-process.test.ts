/*
 * Checks that `framelessWindow` hands out the bridge's own window object on macOS, and nothing on
 * Linux or when there is no bridge.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { framelessWindow } from './main-process';

afterEach(() => vi.unstubAllGlobals());

it('leaves the buttons of the window to its frame where the system draws one', () => {
  const family = {};
  expect(framelessWindow()).toBeUndefined();
  vi.stubGlobal('DesktopBridge', { platform: 'linux', window: family });
  expect(framelessWindow()).toBeUndefined();
  vi.stubGlobal('DesktopBridge', { platform: 'darwin', window: family });
  expect(framelessWindow()).toBe(family);
});
