import { createContext, use } from 'react';

/** The area of a panel in which the active browser tab's page is displayed. */
export interface ForegroundTarget {
  element: HTMLElement;
  workspaceId: string;
  /** Called when the user clicks or scrolls in the page. */
  onInteraction?(): void;
  /** Called when the user presses F6 in the page, to return the focus to the panel. */
  onLeave?(): void;
}

export interface GuestHost {
  registerForegroundTarget(target: ForegroundTarget): () => void;
}

export const GuestHostContext = createContext<GuestHost | null>(null);

export function useBrowserWorkspaceGuestHost(): GuestHost {
  const host = use(GuestHostContext);
  if (!host) throw new Error('BrowserWorkspacePanel requires BrowserWorkspaceGuestHost.');
  return host;
}
