import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents, Unsubscribe } from '../../../../shell';
import { canShowPage } from '../../contract/browser-workspace';
import { GUEST_WORLD_ID } from '../../contract/page-tools';
import { loadBrowserFaviconCandidates } from '../browser-favicons';
import type { GuestPageOwner } from '../guest-contract';
import {
  clearLoadError,
  getTabTitleOrUrl,
  navigatingGuests,
  recordLoadFailure,
  touch,
  updateTabFromGuestPage,
} from './tab-state';

/** The error code of a load that was replaced by another navigation. This doesn't count as a failure. */
const LOAD_ABORTED = -3;

/**
 * How long to wait before showing a page that hasn't finished loading. Most pages finish within this time, and are
 * never shown incomplete.
 */
const HALF_LOADED_MS = 1000;

/** Updates a tab's state when its guest page changes. */
export function syncTabWithGuestPage(
  workspaceId: string,
  tabId: string,
  guestPage: GuestContents,
  owner: Pick<
    GuestPageOwner,
    'getWorkspace' | 'schedulePersist' | 'emitStateChanged' | 'onLoadFailed' | 'images'
  >,
): Unsubscribe {
  const findTab = () => {
    const workspace = owner.getWorkspace(workspaceId);
    const tab = workspace?.tabs.find((each) => each.tabId === tabId);
    return workspace && tab && { workspace, tab };
  };

  const refresh = () => {
    const found = findTab();
    if (!found || navigatingGuests.has(guestPage)) return;
    const { workspace, tab } = found;
    // Ignores the empty document with which every guest page starts, because its address must not replace the tab's
    // own.
    if (['', 'about:blank'].includes(guestPage.url()) && tab.url && !tab.viewReady) return;
    tab.isLoading = guestPage.isLoading();
    if (canShowPage(tab)) {
      tab.canGoBack = guestPage.canGoBack();
      tab.canGoForward = guestPage.canGoForward();
      // After a failed load, the guest page still has the URL of the previous page, so the tab keeps the URL that
      // failed.
      if (!tab.loadErrorMessage) updateTabFromGuestPage(tab, guestPage);
    }
    touch(workspace);
    owner.schedulePersist();
    owner.emitStateChanged(workspaceId);
  };

  let documentTimer: NodeJS.Timeout | undefined;
  const setHasDocument = (hasDocument: boolean) => {
    clearTimeout(documentTimer);
    const { tab } = findTab() ?? {};
    if (tab) tab.hasDocument = hasDocument;
  };
  /**
   * Shows a page after a while even if it is still loading. Some pages never finish, because they keep a connection
   * open for messages from their server.
   */
  const showDocumentLater = () => {
    if (guestPage.url() === 'about:blank') return;
    const address = findTab()?.tab.url;
    documentTimer = setTimeout(() => {
      const { tab } = findTab() ?? {};
      // Does nothing if the tab has begun to load another address in the meantime.
      if (!tab || navigatingGuests.has(guestPage) || (tab.isLoading && tab.url !== address)) return;
      setHasDocument(true);
      refresh();
      // Runs a trivial script. If the script doesn't return, for example because of an endless loop in the page, the
      // page is reported as not responding.
      if (tab.isLoading) guestPage.evaluateIsolated(GUEST_WORLD_ID, '0').catch(() => {});
    }, HALF_LOADED_MS).unref();
  };

  let currentScan: AbortController | null = null;
  const cancelScan = () => {
    currentScan?.abort();
    currentScan = null;
  };
  const scanFavicons = async (urls: string[]) => {
    cancelScan();
    const found = findTab();
    if (!found) return;
    const { workspace, tab } = found;
    const controller = new AbortController();
    currentScan = controller;
    const address = guestPage.url();
    tab.faviconUrl = null;
    owner.emitStateChanged(workspaceId);
    const icon = await loadBrowserFaviconCandidates(
      urls,
      { images: owner.images, fetch: (url, options) => guestPage.session.fetch(url, options) },
      controller.signal,
    );
    const isOutdated =
      currentScan !== controller || guestPage.isDestroyed() || guestPage.url() !== address;
    if (isOutdated || findTab()?.tab !== tab) return;
    tab.faviconUrl = icon;
    touch(workspace);
    owner.schedulePersist();
    owner.emitStateChanged(workspaceId);
  };

  const subscriptions = new CleanUps();
  subscriptions.add(
    cancelScan,
    () => clearTimeout(documentTimer),
    guestPage.on('navigated', ({ isSameDocument }) => {
      navigatingGuests.delete(guestPage);
      const found = findTab();
      if (!found) return;
      const { tab } = found;
      clearLoadError(tab);
      if (isSameDocument) {
        tab.title = guestPage.title() || getTabTitleOrUrl(tab);
      } else {
        cancelScan();
        setHasDocument(false);
        tab.faviconUrl = null;
        // At this point, `guest.title()` still returns the previous page's title.
        tab.title = guestPage.url();
      }
      refresh();
      if (!isSameDocument) showDocumentLater();
    }),
    guestPage.on('navigation-started', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame) navigatingGuests.delete(guestPage);
      if (!isMainFrame || isSameDocument || guestPage.isLoading()) return;
      setHasDocument(false);
    }),
    guestPage.on('leave-asked', () => {
      setHasDocument(true);
      refresh();
    }),
    guestPage.on('stuck-changed', () => {
      const { tab } = findTab() ?? {};
      if (tab) tab.isStuck = guestPage.isStuck();
      refresh();
    }),
    guestPage.on('title-changed', refresh),
    guestPage.on('loading-started', refresh),
    guestPage.on('loading-stopped', refresh),
    guestPage.on('favicons-changed', (urls) => void scanFavicons(urls)),
    guestPage.on('load-failed', ({ code, description, url, isMainFrame }) => {
      const found = findTab();
      if (!found || !isMainFrame || code === LOAD_ABORTED) return;
      const error = { code: String(code), message: description };
      recordLoadFailure(found.workspace, found.tab, error, url);
      refresh();
      owner.onLoadFailed?.(workspaceId, url);
    }),
  );
  return subscriptions.run;
}
