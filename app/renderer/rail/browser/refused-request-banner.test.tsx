/*
 * Checks which address the banner hands to the system browser for each kind of refusal, and when
 * the banner goes away. A stubbed bridge captures the component's listener, so the test itself
 * plays the main process and sends refusals while the component stays mounted.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type {
  BrowserTab,
  RefusedPageRequest,
} from '../../../features/browser-workspace/contract/browser-workspace';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { BlockedBrowserFeatureBanner } from './refused-request-banner';

const PAGE = 'https://example.com/files';

it.each<[string, RefusedPageRequest, address: string]>([
  [
    'a download from the web',
    { kind: 'download', url: 'https://example.com/a.pdf' },
    'https://example.com/a.pdf',
  ],
  [
    'a file that the page has generated',
    { kind: 'download', url: 'blob:https://example.com/1' },
    PAGE,
  ],
  ['a new window', { kind: 'window' }, PAGE],
  ['the camera', { kind: 'recording' }, PAGE],
])('offers the system browser when a page is refused %s', (_name, wish, address) => {
  // Does nothing until the component subscribes and its listener takes this place.
  let refuse = (_refused: { tabId: string; wish: RefusedPageRequest }) => {};
  const onWishRefused = (listener: typeof refuse) => {
    refuse = listener;
    return () => {};
  };
  // Must be in place before the render, because the component subscribes in its mount effect.
  vi.stubGlobal('DesktopBridge', { browserWorkspace: { onWishRefused } });
  const openExternal = vi.fn();
  const at = (url: string) => (
    <PlatformProvider service={{ openExternal } as never}>
      <BlockedBrowserFeatureBanner tab={{ tabId: 'a', url } as BrowserTab} />
    </PlatformProvider>
  );
  const { rerender } = render(at(PAGE));
  // A refusal in tab 'b' must not show a banner in tab 'a'.
  act(() => refuse({ tabId: 'b', wish }));
  expect(screen.queryByRole('status')).toBeNull();
  act(() => refuse({ tabId: 'a', wish }));
  fireEvent.click(screen.getByRole('button', { name: 'Open in system browser' }));
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(address);
  expect(screen.queryByRole('status')).toBeNull();

  act(() => refuse({ tabId: 'a', wish }));
  // The same mounted component gets a new URL, so the banner has to clear its own state here.
  rerender(at('https://example.com/next'));
  expect(screen.queryByRole('status')).toBeNull();
  vi.unstubAllGlobals();
});
