import { type ReactNode, useSyncExternalStore } from 'react';
import type { BrowserWorkspaceController } from '../rail/browser/browser-workspace-controller';
import { BrowserWorkspaceGuestHost } from '../rail/browser/guests/browser-workspace-guest-host';

interface BrowserPagesProps {
  browser: BrowserWorkspaceController;
  /** The chats are on screen, and with them their panels. */
  isShown: boolean;
  children: ReactNode;
}

/** Holds the pages of the in-app browser, wherever in the window the user is. */
export function BrowserPages({ browser, isShown, children }: BrowserPagesProps) {
  const workspace = useSyncExternalStore(browser.subscribe, () => browser.getView().workspace);
  return (
    <BrowserWorkspaceGuestHost currentWorkspace={workspace} foregroundEnabled={isShown}>
      {children}
    </BrowserWorkspaceGuestHost>
  );
}
