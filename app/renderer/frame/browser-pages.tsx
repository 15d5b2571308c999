import { type ReactNode, useSyncExternalStore } from 'react';
import type { BrowserWorkspaceController } from '../rail/browser/browser-workspace-controller';
import { BrowserWorkspaceGuestHost } from '../rail/browser/guests/browser-workspace-guest-host';

interface BrowserPagesProps {
  browser: BrowserWorkspaceController;
  /** Whether the chats and their side panels are visible. */
  isShown: boolean;
  children: ReactNode;
}

/** Keeps the pages of the built-in browser alive, whichever screen is open. */
export function BrowserPages({ browser, isShown, children }: BrowserPagesProps) {
  const workspace = useSyncExternalStore(browser.subscribe, () => browser.getView().workspace);
  return (
    <BrowserWorkspaceGuestHost currentWorkspace={workspace} foregroundEnabled={isShown}>
      {children}
    </BrowserWorkspaceGuestHost>
  );
}
