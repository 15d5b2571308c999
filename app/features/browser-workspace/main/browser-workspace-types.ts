import type { BrowserTab, BrowserWorkspaceStateSnapshot } from '../contract/browser-workspace';

export const NEW_TAB_TITLE = 'New Tab';

export interface BrowserTabRecord extends BrowserTab {
  /** An address has finished loading into the tab's guest. */
  viewReady: boolean;
}

type SharedFields = Omit<BrowserWorkspaceStateSnapshot, 'projectPath' | 'tabs' | 'revision'>;

/** One set of tabs with a storage of its own. Records are live: look them up again after a wait. */
export interface BrowserWorkspaceRecord extends SharedFields {
  canonicalProjectPath: string | null;
  tabs: BrowserTabRecord[];
  createdAt: string;
  updatedAt: string;
}
