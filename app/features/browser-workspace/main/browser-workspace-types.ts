import type { BrowserTab, BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';

export const NEW_TAB_TITLE = 'New Tab';

export interface BrowserTabRecord extends BrowserTab {
  /** Whether the tab's guest page has loaded the tab's address. */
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
