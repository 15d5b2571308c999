import type { BrowserTab, BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';

export const NEW_TAB_TITLE = 'New Tab';

export interface BrowserTabRecord extends BrowserTab {
  /** Whether the page at the tab's address has been loaded. False while it is loading, and after an error. */
  viewReady: boolean;
}

type SharedFields = Omit<BrowserWorkspaceStateSnapshot, 'projectPath' | 'tabs' | 'revision'>;

/**
 * A set of tabs with its own storage partition. Records are changed in place and can be removed at any time, so get
 * them again after each `await`.
 */
export interface BrowserWorkspaceRecord extends SharedFields {
  canonicalProjectPath: string | null;
  tabs: BrowserTabRecord[];
  createdAt: string;
  updatedAt: string;
}
