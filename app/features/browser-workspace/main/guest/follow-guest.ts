import { CleanUps } from '../../../../../base/common/clean-ups';
import type { GuestContents, Unsubscribe } from '../../../../shell';
import { isPageThere } from '../../contract/browser-workspace';
import { GUEST_WORLD } from '../../contract/page-tools';
import { loadBrowserFaviconCandidates } from '../browser-favicons';
import type { GuestOwner } from '../guest-contract';
import {
  clearLoadError,
  defaultTabTitle,
  leavingGuests,
  readPage,
  recordLoadFailure,
  touch,
} from './tab-state';

/** The error code of a load that was replaced by another navigation, which isn't a failure. */
const LOAD_ABORTED = -3;

/**
 * The time after which a page that is still loading is shown. Most pages have finished by then and are never shown
 * incomplete.
 */
const HALF_LOADED_MS = 1000;

/** Updates a tab's state when its guest page changes. */
export function followGuest(
  workspaceId: string,
  tabId: string,
  guest: GuestContents,
  owner: Pick<GuestOwner, 'getWorkspace' | 'schedulePersist' | 'emitStateChanged' | 'images'>,
): Unsubscribe {
  const findTab = () => {
    const workspace = owner.getWorkspace(workspaceId);
    const tab = workspace?.tabs.find((each) => each.tabId === tabId);
    return workspace && tab && { workspace, tab };
  };

  const refresh = () => {
    const found = findTab();
    if (!found || leavingGuests.has(guest)) return;
    const { workspace, tab } = found;
    // Every guest page starts with an empty document, whose address must not replace that of the tab.
    if (['', 'about:blank'].includes(guest.url()) && tab.url && !tab.viewReady) return;
    tab.isLoading = guest.isLoading();
    if (isPageThere(tab)) {
      tab.canGoBack = guest.canGoBack();
      tab.canGoForward = guest.canGoForward();
      // After a failed load, the guest page still has the previous address.
      if (!tab.loadErrorMessage) readPage(tab, guest);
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
    if (guest.url() === 'about:blank') return;
    const address = findTab()?.tab.url;
    documentTimer = setTimeout(() => {
      const { tab } = findTab() ?? {};
      // Another address may have been requested in the meantime.
      if (!tab || leavingGuests.has(guest) || (tab.isLoading && tab.url !== address)) return;
      setHasDocument(true);
      refresh();
      // If the page's first script never ends, only a request that gets no response reveals that.
      if (tab.isLoading) guest.evaluateIsolated(GUEST_WORLD, '0').catch(() => {});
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
    const address = guest.url();
    tab.faviconUrl = null;
    owner.emitStateChanged(workspaceId);
    const icon = await loadBrowserFaviconCandidates(
      urls,
      { images: owner.images, fetch: (url, options) => guest.session.fetch(url, options) },
      controller.signal,
    );
    const isOutdated = currentScan !== controller || guest.isDestroyed() || guest.url() !== address;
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
    guest.on('navigated', ({ isSameDocument }) => {
      leavingGuests.delete(guest);
      const found = findTab();
      if (!found) return;
      const { tab } = found;
      clearLoadError(tab);
      if (isSameDocument) {
        tab.title = guest.title() || defaultTabTitle(tab);
      } else {
        cancelScan();
        setHasDocument(false);
        tab.faviconUrl = null;
        // At this point, `guest.title()` still returns the previous page's title.
        tab.title = guest.url();
      }
      refresh();
      if (!isSameDocument) showDocumentLater();
    }),
    guest.on('navigation-started', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame) leavingGuests.delete(guest);
      // A page that is still loading remains visible, because the navigation may be a download or an email link that
      // doesn't lead to another page.
      if (!isMainFrame || isSameDocument || guest.isLoading()) return;
      setHasDocument(false);
    }),
    guest.on('leave-asked', () => {
      // The user has to see the page to decide whether to leave it.
      setHasDocument(true);
      refresh();
    }),
    guest.on('stuck-changed', () => {
      const { tab } = findTab() ?? {};
      if (tab) tab.isStuck = guest.isStuck();
      refresh();
    }),
    guest.on('title-changed', refresh),
    guest.on('loading-started', refresh),
    guest.on('loading-stopped', refresh),
    guest.on('favicons-changed', (urls) => void scanFavicons(urls)),
    guest.on('load-failed', ({ code, description, url, isMainFrame }) => {
      const found = findTab();
      if (!found || !isMainFrame || code === LOAD_ABORTED) return;
      const error = { code: String(code), message: description };
      recordLoadFailure(found.workspace, found.tab, error, url);
      refresh();
    }),
  );
  return subscriptions.run;
}
