import type { GuestContents } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import {
  type BrowserTabRecord,
  type BrowserWorkspaceRecord,
  NEW_TAB_TITLE,
} from '../browser-workspace-types';

/**
 * Guest pages that still show their previous document while they load another one. Their state must not be copied to
 * their tab.
 */
export const navigatingGuests = new WeakSet<GuestContents>();

export function touch(workspace: BrowserWorkspaceRecord): void {
  workspace.updatedAt = new Date().toISOString();
}

export const getTabTitleOrUrl = ({ url, title }: BrowserTabRecord): string =>
  url.trim() === '' ? NEW_TAB_TITLE : title || url;

export function clearLoadError(tab: BrowserTabRecord): void {
  tab.loadErrorCode = '';
  tab.loadErrorMessage = '';
}

/** Resets the properties that depend on a guest page, after the tab has lost it. */
export function resetEmbeddedPageState(tab: BrowserTabRecord): void {
  tab.viewReady = false;
  tab.isLoading = false;
  tab.hasDocument = false;
  tab.isStuck = false;
  tab.canGoBack = false;
  tab.canGoForward = false;
}

export function resetTabToBlank(tab: BrowserTabRecord): void {
  resetEmbeddedPageState(tab);
  clearLoadError(tab);
  tab.url = '';
  tab.title = NEW_TAB_TITLE;
  tab.faviconUrl = null;
}

/**
 * Updates the tab's address and title after its page has navigated. An empty page resets them to those of a new tab.
 */
export function updateTabFromGuestPage(tab: BrowserTabRecord, guestPage: GuestContents): void {
  const url = guestPage.url();
  if (url === 'about:blank') {
    tab.url = '';
    tab.title = NEW_TAB_TITLE;
    tab.faviconUrl = null;
    return;
  }
  tab.url = url || tab.url;
  tab.title = guestPage.title() || getTabTitleOrUrl(tab);
  if (url) tab.viewReady = true;
}

/** Records in a tab that its page could not be loaded. The failed URL also becomes the tab's title. */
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

/** Splits a message such as "ERR_NAME_NOT_RESOLVED (-105)" into its name and code. */
export function parseLoadError(error: unknown): BrowserError {
  const text = (error instanceof Error && error.message) || 'Failed to load URL.';
  const [, name, code] = /\b([A-Z_]+)\s+\((-?\d+)\)/.exec(text) ?? [];
  return name && code ? { code, message: name } : { code: '', message: text };
}
