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

/** Another navigation took the load's place: nothing is wrong. */
const LOAD_ABORTED = -3;

/** Most pages are whole by then; before, they would show half drawn. */
const HALF_LOADED_MS = 1000;

/** Keeps a tab's record true to the page that shows it. */
export function followGuest(
  workspaceId: string,
  tabId: string,
  guest: GuestContents,
  owner: Pick<GuestOwner, 'getWorkspace' | 'schedulePersist' | 'emitStateChanged' | 'images'>,
): Unsubscribe {
  const find = () => {
    const workspace = owner.getWorkspace(workspaceId);
    const tab = workspace?.tabs.find((each) => each.tabId === tabId);
    return workspace && tab && { workspace, tab };
  };

  const refresh = () => {
    const found = find();
    if (!found || leavingGuests.has(guest)) return;
    const { workspace, tab } = found;
    // Every guest begins with an empty page, which must not take the place of the tab's own.
    if (['', 'about:blank'].includes(guest.url()) && tab.url && !tab.viewReady) return;
    tab.isLoading = guest.isLoading();
    if (isPageThere(tab)) {
      tab.canGoBack = guest.canGoBack();
      tab.canGoForward = guest.canGoForward();
      // A page that failed to load leaves the address before it in the guest.
      if (!tab.loadErrorMessage) readPage(tab, guest);
    }
    touch(workspace);
    owner.schedulePersist();
    owner.emitStateChanged(workspaceId);
  };

  let lateness: NodeJS.Timeout | undefined;
  const noteDocument = (isThere: boolean) => {
    clearTimeout(lateness);
    const { tab } = find() ?? {};
    if (tab) tab.hasDocument = isThere;
  };
  /** A page's end may never come: some tell for ever what their server does. */
  const awaitDocument = () => {
    if (guest.url() === 'about:blank') return;
    const address = find()?.tab.url;
    lateness = setTimeout(() => {
      const { tab } = find() ?? {};
      // Somebody has asked for another address meanwhile.
      if (!tab || leavingGuests.has(guest) || (tab.isLoading && tab.url !== address)) return;
      noteDocument(true);
      refresh();
      // One whose first script never ends is found out only by a question.
      if (tab.isLoading) guest.evaluateIsolated(GUEST_WORLD, '0').catch(() => {});
    }, HALF_LOADED_MS).unref();
  };

  let scan: AbortController | null = null;
  const cancelScan = () => {
    scan?.abort();
    scan = null;
  };
  const scanFavicons = async (urls: string[]) => {
    cancelScan();
    const found = find();
    if (!found) return;
    const { workspace, tab } = found;
    const current = new AbortController();
    scan = current;
    const address = guest.url();
    tab.faviconUrl = null;
    owner.emitStateChanged(workspaceId);
    const icon = await loadBrowserFaviconCandidates(
      urls,
      { images: owner.images, fetch: (url, options) => guest.session.fetch(url, options) },
      current.signal,
    );
    const isLate = scan !== current || guest.isDestroyed() || guest.url() !== address;
    if (isLate || find()?.tab !== tab) return;
    tab.faviconUrl = icon;
    touch(workspace);
    owner.schedulePersist();
    owner.emitStateChanged(workspaceId);
  };

  const subscriptions = new CleanUps();
  subscriptions.add(
    cancelScan,
    () => clearTimeout(lateness),
    guest.on('navigated', ({ isSameDocument }) => {
      leavingGuests.delete(guest);
      const found = find();
      if (!found) return;
      const { tab } = found;
      clearLoadError(tab);
      if (isSameDocument) {
        tab.title = guest.title() || defaultTabTitle(tab);
      } else {
        cancelScan();
        noteDocument(false);
        tab.faviconUrl = null;
        // The title is still that of the page before.
        tab.title = guest.url();
      }
      refresh();
      if (!isSameDocument) awaitDocument();
    }),
    guest.on('navigation-started', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame) leavingGuests.delete(guest);
      // A page that still loads stays until the next one comes: a download or a mail brings none.
      if (!isMainFrame || isSameDocument || guest.isLoading()) return;
      noteDocument(false);
    }),
    guest.on('leave-asked', () => {
      // Its user has to see what he would lose.
      noteDocument(true);
      refresh();
    }),
    guest.on('stuck-changed', () => {
      const { tab } = find() ?? {};
      if (tab) tab.isStuck = guest.isStuck();
      refresh();
    }),
    guest.on('title-changed', refresh),
    guest.on('loading-started', refresh),
    guest.on('loading-stopped', refresh),
    guest.on('favicons-changed', (urls) => void scanFavicons(urls)),
    guest.on('load-failed', ({ code, description, url, isMainFrame }) => {
      const found = find();
      if (!found || !isMainFrame || code === LOAD_ABORTED) return;
      const error = { code: String(code), message: description };
      recordLoadFailure(found.workspace, found.tab, error, url);
      refresh();
    }),
  );
  return subscriptions.run;
}
