import type { GuestContents } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import {
  type BrowserTabRecord,
  type BrowserWorkspaceRecord,
  NEW_TAB_TITLE,
} from '../browser-workspace-types';

/** Guests that are still on the page before the one that was asked for: it tells nothing of their tab any more. */
export const leavingGuests = new WeakSet<GuestContents>();

/** How the parts of a tab's record change together. */

export function touch(workspace: BrowserWorkspaceRecord): void {
  workspace.updatedAt = new Date().toISOString();
}

export const defaultTabTitle = ({ url, title }: BrowserTabRecord): string =>
  url.trim() === '' ? NEW_TAB_TITLE : title || url;

export function clearLoadError(tab: BrowserTabRecord): void {
  tab.loadErrorCode = '';
  tab.loadErrorMessage = '';
}

/** No page shows the tab any more. */
export function resetTabView(tab: BrowserTabRecord): void {
  tab.viewReady = false;
  tab.isLoading = false;
  tab.hasDocument = false;
  tab.isStuck = false;
  tab.canGoBack = false;
  tab.canGoForward = false;
}

export function resetTabToBlank(tab: BrowserTabRecord): void {
  resetTabView(tab);
  clearLoadError(tab);
  tab.url = '';
  tab.title = NEW_TAB_TITLE;
  tab.faviconUrl = null;
}

export function readPage(tab: BrowserTabRecord, guest: GuestContents): void {
  const url = guest.url();
  if (url === 'about:blank') {
    tab.url = '';
    tab.title = NEW_TAB_TITLE;
    tab.faviconUrl = null;
    return;
  }
  tab.url = url || tab.url;
  tab.title = guest.title() || defaultTabTitle(tab);
  // Not only our own loads bring a page: one that failed may come back by itself, or by going back.
  if (url) tab.viewReady = true;
}

export function recordLoadFailure(
  workspace: BrowserWorkspaceRecord,
  tab: BrowserTabRecord,
  { code, message }: BrowserError,
  failedUrl: string,
): void {
  tab.url = failedUrl || tab.url;
  tab.title = failedUrl || tab.title || tab.url || NEW_TAB_TITLE;
  tab.isLoading = false;
  tab.loadErrorCode = code;
  tab.loadErrorMessage = message;
  tab.viewReady = false;
  touch(workspace);
}

/** Takes "ERR_NAME_NOT_RESOLVED (-105)" apart. */
export function parseLoadError(error: unknown): BrowserError {
  const text = (error instanceof Error && error.message) || 'Failed to load URL.';
  const [, name, code] = /\b([A-Z_]+)\s+\((-?\d+)\)/.exec(text) ?? [];
  return name && code ? { code, message: name } : { code: '', message: text };
}
