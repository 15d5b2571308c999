import type { GuestContents } from '../../../../shell';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import {
  isManagedCloudPreviewUrl,
  resolveCloudPreviewReference,
} from '../cloud-preview-references';
import type { BrowserLoadResult, GuestPageOwner } from '../guest-contract';
import { PAGE_ASKS_TO_STAY } from './page-use';
import {
  clearLoadError,
  navigatingGuests,
  parseLoadError,
  recordLoadFailure,
  touch,
  updateTabFromGuestPage,
} from './tab-state';

const SUPERSEDED: BrowserLoadResult = {
  ok: false,
  error: {
    code: 'navigation_superseded',
    message: 'A newer browser navigation replaced this request.',
  },
};

/** The load result when the current page asked for confirmation before leaving, so that it stayed open. */
const STAYED: BrowserLoadResult = { ok: false, error: PAGE_ASKS_TO_STAY };

/** The maximum time to wait for frames that a page has added after its load event. */
const MAX_FRAMES_LOADING_MS = 1000;

/** Waits until a page has stopped loading, which the browser reports shortly after the load event. */
async function waitUntilLoadingStops(guest: GuestContents): Promise<void> {
  if (!guest.isLoading()) return;
  await new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer);
      unsubscribe();
      resolve();
    };
    const timer = setTimeout(end, MAX_FRAMES_LOADING_MS);
    const unsubscribe = guest.on('loading-stopped', end);
  });
}

const isCloudPreview = (url: string) =>
  isManagedCloudPreviewUrl(url) || url.startsWith('vostrel-preview://');

/** Loads addresses into guest pages. If there are several loads for a page, only the latest one counts. */
export class TabLoader {
  /** Identifies the latest load of each guest page, so that the results of earlier loads are ignored. */
  private readonly newest = new WeakMap<GuestContents, object>();

  constructor(
    private readonly owner: Pick<GuestPageOwner, 'schedulePersist' | 'emitStateChanged'>,
    private readonly blank: (workspaceId: string, tab: BrowserTabRecord) => void,
  ) {}

  /** Prevents the load that is in progress from changing the tab. */
  supersede(guest: GuestContents): void {
    this.newest.delete(guest);
    navigatingGuests.delete(guest);
  }

  async load(
    workspace: BrowserWorkspaceRecord,
    tab: BrowserTabRecord,
    guest: GuestContents,
    url: string,
  ): Promise<BrowserLoadResult> {
    if (url.trim() === '') {
      this.blank(workspace.workspaceId, tab);
      touch(workspace);
      return { ok: true };
    }
    const token = {};
    this.newest.set(guest, token);
    navigatingGuests.add(guest);
    const isCurrent = () => this.newest.get(guest) === token;
    clearLoadError(tab);
    tab.url = url;
    tab.title = url;
    tab.isLoading = true;
    tab.hasDocument = false;
    tab.viewReady = false;
    this.tell(workspace);

    let result: BrowserLoadResult;
    try {
      await this.loadAddress(tab, guest, url, isCurrent);
      result = { ok: true };
    } catch (loadError) {
      if (isCurrent() && guest.hasStayedOpen()) {
        updateTabFromGuestPage(tab, guest);
        tab.isLoading = false;
        this.tell(workspace);
        return STAYED;
      }
      const error = parseLoadError(loadError);
      // Shows a blank page instead of a cloud preview that is no longer available.
      if (isCurrent() && isCloudPreview(url)) await guest.load('about:blank').catch(() => {});
      if (isCurrent() && !tab.loadErrorMessage) recordLoadFailure(workspace, tab, error, url);
      const message = tab.loadErrorMessage || error.message;
      result = { ok: false, error: { code: error.code || 'load_failed', message } };
    } finally {
      navigatingGuests.delete(guest);
    }
    if (!isCurrent()) return SUPERSEDED;
    this.tell(workspace);
    if (result.ok) await waitUntilLoadingStops(guest);
    return isCurrent() ? result : SUPERSEDED;
  }

  private async loadAddress(
    tab: BrowserTabRecord,
    guest: GuestContents,
    url: string,
    isCurrent: () => boolean,
  ): Promise<void> {
    const address = await resolveCloudPreviewReference(url);
    if (!isCurrent()) return;
    tab.url = address;
    await guest.load(address);
    if (guest.hasStayedOpen()) throw new Error(PAGE_ASKS_TO_STAY.message);
    if (!isCurrent()) return;
    tab.viewReady = true;
    clearLoadError(tab);
  }

  private tell(workspace: BrowserWorkspaceRecord): void {
    touch(workspace);
    this.owner.schedulePersist();
    this.owner.emitStateChanged(workspace.workspaceId);
  }
}
