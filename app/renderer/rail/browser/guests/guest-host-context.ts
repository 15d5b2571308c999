import { createContext, use } from 'react';

/** Where a panel shows the page of its browser's active tab. */
export interface ForegroundTarget {
  /** The page lies exactly over it. */
  element: HTMLElement;
  workspaceId: string;
  /** The user pressed or scrolled in the page. */
  onInteraction?(): void;
  /** F6 in the page: the keyboard goes back to the panel. */
  onLeave?(): void;
}

export interface GuestHost {
  /** Answers what takes the target away again, unless another one has its place by then. */
  registerForegroundTarget(target: ForegroundTarget): () => void;
}

export const GuestHostContext = createContext<GuestHost | null>(null);

export function useBrowserWorkspaceGuestHost(): GuestHost {
  const host = use(GuestHostContext);
  if (!host) throw new Error('BrowserWorkspacePanel requires BrowserWorkspaceGuestHost.');
  return host;
}
