/*
 * Plays the part of the main process by calling the listeners that the component registers, then
 * follows the offered way to the system browser. A web file opens by its own address, but a blob
 * address exists only inside the browser that made it, so the page's address is used instead.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { BrowserTab } from '../../../features/browser-workspace/contract/browser-workspace';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { RefusedByBrowser } from './refused-by-browser';

it.each([
  ['a file of the web', 'https://example.com/a.pdf', 'https://example.com/a.pdf'],
  ['a file that the page has made', 'blob:https://example.com/1', 'https://example.com/files'],
])('leads outside for %s', (_name, file, address) => {
  // Does nothing until the component subscribes and its listener takes this place.
  let refuse = (_download: { tabId: string; url: string }) => {};
  const onDownloadRefused = (listener: typeof refuse) => {
    refuse = listener;
    return () => {};
  };
  let refuseWindow = (_window: { tabId: string }) => {};
  const onWindowRefused = (listener: typeof refuseWindow) => {
    refuseWindow = listener;
    return () => {};
  };
  vi.stubGlobal('DesktopBridge', { browserWorkspace: { onDownloadRefused, onWindowRefused } });
  const openExternal = vi.fn();
  render(
    <PlatformProvider service={{ openExternal } as never}>
      <RefusedByBrowser tab={{ tabId: 'a', url: 'https://example.com/files' } as BrowserTab} />
    </PlatformProvider>,
  );
  // A refusal in another tab must not show a notice here.
  act(() => refuse({ tabId: 'b', url: file }));
  expect(screen.queryByRole('status')).toBeNull();
  act(() => refuse({ tabId: 'a', url: file }));
  fireEvent.click(screen.getByRole('button', { name: 'Open in system browser' }));
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(address);
  // Opening the address also closes the notice.
  expect(screen.queryByRole('status')).toBeNull();

  // A refused window comes without an address, so the tab's own one is opened.
  act(() => refuseWindow({ tabId: 'a' }));
  fireEvent.click(screen.getByRole('button', { name: 'Open in system browser' }));
  expect(openExternal).toHaveBeenLastCalledWith('https://example.com/files');
  vi.unstubAllGlobals();
});
