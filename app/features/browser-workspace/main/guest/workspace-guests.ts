/*
 * Tracks the embedded page that shows each browser tab, from the window's request for it to its
 * removal. A page is first attached without a tab, and registration then ties it to one, after
 * checking which window hosts it and which session it uses. Registering starts the event
 * subscriptions, wakes callers that wait for the page and loads the tab's URL. Registrations are
 * keyed by workspace and tab, and nearly all other operations look the page up there. Teardown
 * goes through one private method, while a move between workspaces keeps the page and renews only
 * its subscriptions.
 */
import { CleanUps } from '../../../../../base/common/clean-ups';
import { isCloseTabShortcut, isSettingsShortcut } from '../../../../shared/window-shortcuts';
import type { GuestContents, NewWindowRequest, PageContents } from '../../../../shell';
import { normalizeAndValidateBrowserUrl } from '../../contract/browser-url';
import type {
  BrowserGuestInteraction,
  BrowserGuestRegistration,
  BrowserGuestViewport,
  RefusedPageRequest,
} from '../../contract/browser-workspace';
import { REFUSAL_MESSAGES } from '../../contract/page-messages';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import type {
  CreateGuestPageRegistry,
  EmulatedViewport,
  GuestPageOwner,
  GuestPageRegistry,
} from '../guest-contract';
import { GuestWaits, STARTING_MS } from './guest-waits';
import { PAGE_ASKS_TO_STAY, type PageActor, PageUse } from './page-use';
import { syncTabWithGuestPage } from './sync-tab-with-guest';
import { TabLoader } from './tab-loader';
import {
  recordLoadFailure,
  resetEmbeddedPageState,
  resetTabToBlank,
  touch,
  updateTabFromGuestPage,
} from './tab-state';

interface Size {
  width: number;
  height: number;
}

interface Registration {
  workspaceId: string;
  tabId: string;
  guest: GuestContents;
  /** The size of the pane that shows the guest page. Undefined until the window reports it. */
  viewport?: Size;
  /**
   * Set only once the guest page has accepted the emulation, so it is undefined while a change is
   * under way and after one that failed.
   */
  emulation?: EmulatedViewport;
  stopFollowing(): void;
}

/**
 * Input kinds that aren't listed give undefined at run time, although the type doesn't say so. The
 * input handler therefore checks the result before it reports anything.
 */
const INTERACTIONS: Record<string, BrowserGuestInteraction['type']> = {
  mouseDown: 'pointer',
  mouseWheel: 'scroll',
};

/** The maximum width at which a page is displayed as on a mobile phone. */
const WIDEST_MOBILE = 768;

/** Tells an agent that its action opened a file chooser, in which only the user can choose files. */
const FILES_FROM_USER =
  'The page has opened a file chooser, in which only the user can choose a file. No file is chosen yet.';

/**
 * The workspace is part of the key because a tab keeps its ID when it moves to another workspace.
 */
const keyOf = (workspaceId: string, tabId: string) => `${workspaceId}:${tabId}`;

/**
 * A width or height of 0 counts as not reported: 0 by 600 gives undefined, not an empty size.
 */
function viewportOf({ viewportWidth, viewportHeight }: BrowserGuestRegistration) {
  return viewportWidth && viewportHeight
    ? { width: viewportWidth, height: viewportHeight }
    : undefined;
}

export const createGuestPageRegistry: CreateGuestPageRegistry = (owner) => new Guests(owner);

/** Keeps track of the guest page of each tab. The window creates and removes the guest pages. */
class Guests implements GuestPageRegistry {
  /** All guest pages that belong to the window, by their IDs. */
  private readonly attached = new Map<number, GuestContents>();
  private readonly registrations = new Map<string, Registration>();
  private readonly waits = new GuestWaits();
  /**
   * Timers that report an error if a guest page couldn't be started. Each workspace has one timer, which restarts with
   * each new guest page.
   */
  private readonly starts = new Map<string, NodeJS.Timeout>();
  private readonly loader: TabLoader;
  readonly use = new PageUse();

  constructor(private readonly owner: GuestPageOwner) {
    this.loader = new TabLoader(owner, (workspaceId, tab) => this.makeBlank(workspaceId, tab));
  }

  /**
   * Every request restarts the workspace's timer, so a tab that was requested earlier is also
   * checked only after the latest request has had its full time.
   */
  onGuestRequested(workspaceId: string): void {
    this.waits.onGuestRequested(workspaceId);
    clearTimeout(this.starts.get(workspaceId));
    const start = setTimeout(() => {
      this.starts.delete(workspaceId);
      this.reportMissingGuests(workspaceId);
    }, STARTING_MS);
    // A timer that is still pending must not keep the process running, hence unref.
    this.starts.set(workspaceId, start.unref());
  }

  onGuestAttached(guest: GuestContents): void {
    // Until the page is registered there is no tab to route its links to, so requests for new
    // windows are dropped. Registration installs the real handler through follow.
    guest.onNewWindow(() => {});
    this.attached.set(guest.id, guest);
    guest.on('destroyed', () => this.attached.delete(guest.id));
  }

  /**
   * Ties an attached guest page to a tab. Calling it again for the same page and tab changes
   * nothing but the viewport, so the page isn't loaded a second time.
   */
  register(registration: BrowserGuestRegistration, caller: PageContents): void {
    const { workspaceId, tabId, webContentsId } = registration;
    const { workspace, tab } = this.find(workspaceId, tabId);
    const guest = this.attached.get(webContentsId);
    if (!guest) throw new Error('Browser guest WebContents is unavailable.');
    // Only the window that hosts the page may register it. The session must also be the one that
    // the owner assigns to this tab, or the page would run with another partition's cookies and
    // storage.
    if (guest.host !== caller) {
      throw new Error('Browser guest registration belongs to a different renderer.');
    }
    if (guest.session !== this.owner.sessionOf(workspace, tab)) {
      throw new Error('Browser guest registration has an unexpected partition.');
    }
    const key = keyOf(workspaceId, tabId);
    // Looks for the same page under another key. Under another tab that is an error, but the same
    // tab in another workspace means that the tab has moved, and its registration moves along. The
    // loop runs over a copy because move changes the map.
    for (const [otherKey, other] of Array.from(this.registrations)) {
      if (other.guest !== guest || otherKey === key) continue;
      if (other.tabId !== tabId) {
        throw new Error('Browser guest is already registered to a different tab.');
      }
      this.move(tabId, other.workspaceId, workspaceId);
    }

    const viewport = viewportOf(registration);
    const existing = this.registrations.get(key);
    if (existing?.guest === guest) {
      // A registration without a usable size keeps the size that was reported before.
      if (viewport) existing.viewport = viewport;
      return;
    }
    // Another page held this tab until now. It is cleared without telling the window, because the
    // end of this method reports the new state anyway.
    if (existing) this.clear(key);
    const stopFollowing = this.follow(workspaceId, tabId, guest);
    // Stored before the owner is informed and the waiting callers are settled, so that both can
    // already find the page with get.
    this.registrations.set(key, { workspaceId, tabId, guest, viewport, stopFollowing });
    this.owner.onGuestRegistered?.(workspaceId, tabId, guest);
    this.waits.settle(key, guest);
    tab.viewReady = false;
    tab.isLoading = false;
    // The load isn't awaited, so registration returns before the page is there. A blank tab loads
    // nothing.
    if (tab.url.trim() !== '') void this.loader.load(workspace, tab, guest, tab.url);
    this.owner.emitStateChanged(workspaceId);
  }

  unregister(
    { workspaceId, tabId, webContentsId }: BrowserGuestRegistration,
    caller: PageContents,
  ) {
    this.findWorkspace(workspaceId);
    const key = keyOf(workspaceId, tabId);
    const registration = this.registrations.get(key);
    // Ignores late calls about a page that has been replaced. If page 7 gave way to page 9,
    // unregistering 7 leaves 9 in place.
    if (registration?.guest.id !== webContentsId) return;
    if (!registration.guest.isDestroyed() && registration.guest.host !== caller) {
      throw new Error('Browser guest unregistration belongs to a different renderer.');
    }
    this.clear(key, { tells: true });
  }

  updateViewport(viewport: BrowserGuestViewport, caller: PageContents): void {
    const { workspaceId, tabId, webContentsId } = viewport;
    this.find(workspaceId, tabId);
    const registration = this.registrations.get(keyOf(workspaceId, tabId));
    if (registration?.guest.id !== webContentsId) return;
    if (registration.guest.isDestroyed() || registration.guest.host !== caller) {
      throw new Error('Browser guest viewport update belongs to a different renderer.');
    }
    // Unlike register, this also stores a missing size: a pane that reports 0 by 0 has no viewport
    // until its next report.
    registration.viewport = viewportOf(viewport);
  }

  /**
   * Hands a tab's living page to another workspace without reloading it; viewport and emulation go
   * along. Returns false if there is no page to hand over.
   */
  move(tabId: string, from: string, to: string): boolean {
    const key = keyOf(from, tabId);
    const registration = this.registrations.get(key);
    if (!registration || registration.guest.isDestroyed()) return false;
    // The old subscriptions have the old workspace ID built in. If they stayed, events of the page
    // would still be applied to the workspace that it has left.
    registration.stopFollowing();
    this.registrations.delete(key);
    const stopFollowing = this.follow(to, tabId, registration.guest);
    this.registrations.set(keyOf(to, tabId), { ...registration, workspaceId: to, stopFollowing });
    // The tab must still be in the record of the old workspace at this point, because find throws
    // otherwise.
    this.find(from, tabId).tab.isLoading = registration.guest.isLoading();
    this.waits.settle(keyOf(to, tabId), registration.guest);
    return true;
  }

  /**
   * Returns the tab's page, or has the window create one and waits until register settles the
   * wait. Rejects if the tab or its workspace is removed in the meantime.
   */
  async ensure(workspaceId: string, tabId: string): Promise<GuestContents> {
    const { tab } = this.find(workspaceId, tabId);
    const key = keyOf(workspaceId, tabId);
    const guest = this.get(workspaceId, tabId);
    if (guest) return guest;
    // Removes the entry of a destroyed page. This has to come before the wait is created, because
    // clear fails the waits under the same key.
    this.clear(key);
    // The wait exists before the window hears of the change, so a page that registers at once
    // isn't missed.
    const waiting = this.waits.wait(key, workspaceId, tabId);
    // Marks the tab as loading, so that the window creates a guest page for it even if an earlier attempt has failed.
    tab.isLoading = true;
    this.owner.emitStateChanged(workspaceId);
    try {
      return await waiting;
    } catch (error) {
      tab.isLoading = false;
      this.owner.emitStateChanged(workspaceId);
      throw error;
    }
  }

  /**
   * A destroyed page counts as absent, even while its entry is still in the map.
   */
  get(workspaceId: string, tabId: string): GuestContents | undefined {
    const guest = this.registrations.get(keyOf(workspaceId, tabId))?.guest;
    return guest?.isDestroyed() ? undefined : guest;
  }

  getViewport = (workspaceId: string, tabId: string) =>
    this.registrations.get(keyOf(workspaceId, tabId))?.viewport;

  /**
   * Applies an emulated viewport, or ends the emulation if the viewport is null. Ending does
   * nothing when none is active.
   */
  async emulate(
    workspaceId: string,
    tabId: string,
    viewport: EmulatedViewport | null,
  ): Promise<void> {
    const registration = this.registrations.get(keyOf(workspaceId, tabId));
    if (!registration || registration.guest.isDestroyed() || (!viewport && !registration.emulation))
      return;
    registration.emulation = undefined;
    // A width of 768 is still shown as mobile, 769 no longer is.
    await registration.guest.emulate(
      viewport && {
        width: viewport.width,
        height: viewport.height,
        mobile: viewport.width <= WIDEST_MOBILE,
        drawingScale: viewport.scale,
      },
    );
    if (viewport) registration.emulation = viewport;
  }

  getEmulation = (workspaceId: string, tabId: string) =>
    this.registrations.get(keyOf(workspaceId, tabId))?.emulation;

  load: GuestPageRegistry['load'] = async (workspace, tab, guest, url, actor) => {
    // A load that nobody asked for must not discard text entered in the page. The tab then takes
    // over the page's actual state again, and the caller gets an error result. Loads by other
    // actors go ahead.
    if (actor === 'nobody' && (await this.use.hasEnteredText(guest))) {
      updateTabFromGuestPage(tab, guest);
      this.owner.emitStateChanged(workspace.workspaceId);
      return { ok: false, error: PAGE_ASKS_TO_STAY };
    }
    this.use.begin(guest, actor, { call: url });
    const result = await this.loader.load(workspace, tab, guest, url);
    if (actor) this.use.end(guest);
    return result;
  };

  /**
   * Returns whether the page lets go. True at once if there is no page or if it can't ask to stay;
   * otherwise the page itself decides.
   */
  async leave(workspaceId: string, tabId: string, actor: PageActor): Promise<boolean> {
    const guest = this.get(workspaceId, tabId);
    if (!guest || !this.use.canAskToStay(guest)) return true;
    this.use.begin(guest, actor, { call: 'close' });
    return guest.leave();
  }

  async listWritten(): Promise<string[]> {
    const pages = [...this.registrations.values()];
    // The answers keep the order of the pages, so the index matches them up below. A workspace
    // with two such pages is listed twice.
    const areWritten = await Promise.all(pages.map(({ guest }) => this.use.hasEnteredText(guest)));
    return pages.filter((_page, index) => areWritten[index]).map(({ workspaceId }) => workspaceId);
  }

  /**
   * Resets the tab even if it has no page. Failures of the page itself are ignored, because the
   * tab's record is already blank by then.
   */
  makeBlank(workspaceId: string, tab: BrowserTabRecord): void {
    resetTabToBlank(tab);
    const guest = this.get(workspaceId, tab.tabId);
    if (!guest) return;
    this.loader.supersede(guest);
    // Records that it is the user who is leaving the page. If the page asks for confirmation, for example because of
    // unsaved changes, the user gets this question.
    this.use.begin(guest, 'user');
    this.emulate(workspaceId, tab.tabId, null).catch(() => {});
    guest.load('about:blank').catch(() => {});
  }

  unregisterTab(workspaceId: string, tabId: string): void {
    const key = keyOf(workspaceId, tabId);
    this.clear(key, { tells: true });
    // clear returns early for a tab without a registration, so a caller that still waits for the
    // first page has to be failed here.
    this.waits.fail(key, `Browser tab ${tabId} was closed before its guest registered.`);
  }

  clearWorkspace(workspaceId: string): void {
    for (const [key, registration] of Array.from(this.registrations)) {
      if (registration.workspaceId === workspaceId) this.clear(key);
    }
    this.waits.failWorkspace(workspaceId, `Browser workspace ${workspaceId} was removed.`);
  }

  clearAll(message: string): void {
    for (const key of Array.from(this.registrations.keys())) this.clear(key);
    this.waits.failAll(message);
  }

  private findWorkspace(workspaceId: string): BrowserWorkspaceRecord {
    const workspace = this.owner.getWorkspace(workspaceId);
    if (!workspace) throw new Error(`Unknown workspace ${workspaceId}`);
    return workspace;
  }

  private find(workspaceId: string, tabId: string) {
    const workspace = this.findWorkspace(workspaceId);
    const tab = workspace.tabs.find((each) => each.tabId === tabId);
    if (!tab) throw new Error(`Unknown tab ${tabId}`);
    return { workspace, tab };
  }

  /**
   * Ends a registration; a second call for the same key does nothing. With tells, the change is
   * also saved and sent to the window. Callers that leave it out either report the state
   * themselves or don't report it at all.
   */
  private clear(key: string, { tells = false } = {}): void {
    const registration = this.registrations.get(key);
    if (!registration) return;
    const { workspaceId, tabId, guest } = registration;
    guest.onNewWindow(() => {});
    // The owner is told while the entry is still in the map, so it can still look up the tab's
    // viewport and emulation.
    this.owner.onGuestRemoved?.(workspaceId, tabId, guest);
    this.registrations.delete(key);
    this.loader.supersede(guest);
    registration.stopFollowing();
    this.waits.fail(key, 'Browser guest was removed before registration completed.');
    const workspace = this.owner.getWorkspace(workspaceId);
    // The workspace may already be gone. Everything that concerns the page has been undone by now,
    // and only the tab's record is left to reset.
    if (!workspace) return;
    const tab = workspace.tabs.find((each) => each.tabId === tabId);
    if (tab) resetEmbeddedPageState(tab);
    touch(workspace);
    if (!tells) return;
    this.owner.schedulePersist();
    this.owner.emitStateChanged(workspaceId);
  }

  private follow(workspaceId: string, tabId: string, guest: GuestContents): () => void {
    const { owner } = this;
    const key = keyOf(workspaceId, tabId);
    // This handler isn't among the subscriptions, so stopping them leaves it in place. clear
    // replaces it with an empty one, and move replaces it by calling follow again.
    guest.onNewWindow((request) => this.route(workspaceId, tabId, guest, request));
    this.use.follow(guest);
    const refuse = (request: RefusedPageRequest) => this.refuse(workspaceId, tabId, guest, request);
    const subscriptions = new CleanUps();
    subscriptions.add(
      syncTabWithGuestPage(workspaceId, tabId, guest, owner),
      guest.on('destroyed', () => this.clear(key, { tells: true })),
      guest.on('process-gone', () => this.handleCrash(key)),
      guest.on('download-refused', (url) => refuse({ kind: 'download', url })),
      guest.on('recording-refused', () => refuse({ kind: 'recording' })),
      guest.on('printing-refused', () => refuse({ kind: 'printing' })),
      guest.on('program-refused', () => refuse({ kind: 'program' })),
      guest.on('files-wanted', () => this.use.refuse(guest, FILES_FROM_USER)),
      guest.on('input', ({ kind }) => {
        const type = INTERACTIONS[kind];
        // A mouseWheel is reported as a scroll, for example, while a kind that the table lacks is
        // passed over.
        if (type) owner.onGuestInteraction?.(workspaceId, tabId, type);
      }),
      guest.on('key-input', (press, input) => {
        const opensSettings = isSettingsShortcut(input);
        // All other keys are left to the page. Only the two window shortcuts are taken from it,
        // and settings win if an input matches both.
        if (!opensSettings && !isCloseTabShortcut(input, process.platform)) return;
        press.preventDefault();
        if (opensSettings) owner.openSettings();
        else owner.closeFocusedTab();
      }),
    );
    return subscriptions.run;
  }

  /**
   * Records in a tab that its web page has crashed. The window then creates the page again, unless it has crashed too
   * often.
   */
  private handleCrash(key: string): void {
    // Read before clear deletes the entry, because the IDs are needed afterwards. The failure is
    // recorded only after clear has reset the tab, and the window is told once, with the error
    // included.
    const registration = this.registrations.get(key);
    if (!registration) return;
    this.clear(key);
    const workspace = this.owner.getWorkspace(registration.workspaceId);
    const tab = workspace?.tabs.find(({ tabId }) => tabId === registration.tabId);
    if (!workspace || !tab) return;
    const error = { code: 'page_crashed', message: 'The page crashed.' };
    recordLoadFailure(workspace, tab, error, tab.url);
    this.owner.schedulePersist();
    this.owner.emitStateChanged(workspace.workspaceId);
  }

  /**
   * Reports an error for tabs whose guest page was never created, for example because the disk is full. Nothing else
   * reports that.
   */
  private reportMissingGuests(workspaceId: string): void {
    const workspace = this.owner.getWorkspace(workspaceId);
    // A tab that is loading in an existing page is merely slow and isn't reported.
    const missing = workspace?.tabs.filter(
      ({ tabId, isLoading }) => isLoading && !this.get(workspaceId, tabId),
    );
    if (!workspace || !missing?.length) return;
    const error = { code: 'page_not_started', message: 'The page could not be opened.' };
    for (const tab of missing) recordLoadFailure(workspace, tab, error, tab.url);
    this.owner.schedulePersist();
    this.owner.emitStateChanged(workspaceId);
  }

  private refuse(
    workspaceId: string,
    tabId: string,
    guest: GuestContents,
    request: RefusedPageRequest,
  ) {
    // A refusal goes two ways: as a message to the record of the page's current use, and as the
    // request itself to the owner.
    this.use.refuse(guest, REFUSAL_MESSAGES[request.kind]);
    this.owner.onWishRefused?.(workspaceId, tabId, request);
  }

  /** Opens links in a new tab or in the page's own tab. Pages can't open windows. */
  private route(
    workspaceId: string,
    tabId: string,
    guest: GuestContents,
    request: NewWindowRequest,
  ): void {
    const { disposition, hasPostBody } = request;
    const { url } = normalizeAndValidateBrowserUrl(request.url);
    // Only a URL is passed on to the new tab, so a request with a form body would lose its data.
    // It is refused visibly instead, whereas an invalid URL is dropped without a message.
    if (hasPostBody || disposition === 'other') {
      this.refuse(workspaceId, tabId, guest, { kind: 'window' });
      return;
    }
    if (!url) return;
    const inBackground = disposition === 'background-tab';
    this.owner.routeWindowOpen(workspaceId, tabId, url, inBackground).catch(() => {});
  }
}
