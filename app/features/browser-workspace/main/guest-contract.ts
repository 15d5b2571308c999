import type { GuestContents, PageContents, ShellImageDecoder, ShellSession } from '../../../shell';
import type { BrowserError } from '../contract/browser-url';
import type {
  BrowserGuestInteraction,
  BrowserGuestRegistration,
  BrowserGuestViewport,
  RefusedPageRequest,
} from '../contract/browser-workspace';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import type { PageActor, PageUse } from './guest/page-use';

export type BrowserLoadResult = { ok: true } | { ok: false; error: BrowserError };

export interface GuestPageOwner {
  /** Used to decode the icons of pages. */
  readonly images: ShellImageDecoder;
  /** Returns the record itself, not a copy. Its tabs are changed in place. */
  getWorkspace(workspaceId: string): BrowserWorkspaceRecord | undefined;
  sessionOf(workspace: BrowserWorkspaceRecord, tab: BrowserTabRecord): ShellSession;
  /** Opens a page's link, either in a new background tab or in the tab that shows the page. */
  routeWindowOpen(
    workspaceId: string,
    sourceTabId: string,
    url: string,
    inBackground: boolean,
  ): Promise<void>;
  openSettings(): void;
  closeFocusedTab(): void;
  schedulePersist(): void;
  emitStateChanged(workspaceId: string): void;
  onGuestRegistered?(workspaceId: string, tabId: string, guest: GuestContents): void;
  onGuestRemoved?(workspaceId: string, tabId: string, guest: GuestContents): void;
  /** Called when the page of a tab could not be loaded. */
  onLoadFailed?(workspaceId: string, url: string): void;
  onWishRefused?(workspaceId: string, tabId: string, request: RefusedPageRequest): void;
  onGuestInteraction?(
    workspaceId: string,
    tabId: string,
    type: BrowserGuestInteraction['type'],
  ): void;
}

/** The viewport that an agent has set for a page. `scale` reduces the page so that it fits into its pane. */
export interface EmulatedViewport {
  width: number;
  height: number;
  scale: number;
}

/** Manages the guest pages behind the tabs of all workspaces. */
export interface GuestPageRegistry {
  /**
   * Called when the window has requested a guest page for this workspace. `ensure` then waits longer than usual,
   * because starting the page may take a long time.
   */
  onGuestRequested(workspaceId: string): void;
  /** Called when a guest page was attached to the window. Only such guest pages can be registered. */
  onGuestAttached(guest: GuestContents): void;

  /**
   * Connects a guest page with a tab. Throws an error if the guest page belongs to another window, workspace or tab.
   */
  register(registration: BrowserGuestRegistration, caller: PageContents): void;
  unregister(registration: BrowserGuestRegistration, caller: PageContents): void;
  updateViewport(viewport: BrowserGuestViewport, caller: PageContents): void;

  /** Moves a tab's guest page to another workspace without reloading it. Returns false if the tab has no guest page. */
  move(tabId: string, from: string, to: string): boolean;

  /** Returns the tab's guest page. Waits for the window to register it, if necessary. */
  ensure(workspaceId: string, tabId: string): Promise<GuestContents>;
  get(workspaceId: string, tabId: string): GuestContents | undefined;
  getViewport(workspaceId: string, tabId: string): { width: number; height: number } | undefined;

  /**
   * Sets the viewport of the tab's current guest page, until the user loads another page there. Null restores the
   * size of the pane.
   */
  emulate(workspaceId: string, tabId: string, viewport: EmulatedViewport | null): Promise<void>;
  getEmulation(workspaceId: string, tabId: string): EmulatedViewport | undefined;

  /** Records whether the user or an agent is using each page. */
  readonly use: PageUse;

  /**
   * Loads an address into a tab, and updates the tab's state. Never throws an error: a failure is in the result and in
   * the tab's state. If `actor` is null, the load counts as an action of the user or agent who used the page last.
   */
  load(
    workspace: BrowserWorkspaceRecord,
    tab: BrowserTabRecord,
    guest: GuestContents,
    url: string,
    actor: PageActor | null,
  ): Promise<BrowserLoadResult>;
  /** Asks the page whether it can be closed. Returns false if it asks for confirmation and stays open. */
  leave(workspaceId: string, tabId: string, actor: PageActor): Promise<boolean>;
  /** Returns the IDs of the workspaces with pages that contain unsaved input from the user. */
  listWritten(): Promise<string[]>;
  /** Makes a tab blank and cancels its load. The caller has to save the change and send it to the window. */
  makeBlank(workspaceId: string, tab: BrowserTabRecord): void;

  /** Called when the tab has been removed from its workspace. */
  unregisterTab(workspaceId: string, tabId: string): void;
  /** Called before the workspace is removed. */
  clearWorkspace(workspaceId: string): void;
  /** Removes all guest pages, and makes all waiting calls fail with this message. */
  clearAll(message: string): void;
}

/** Implemented by `createGuestPageRegistry` in `guest/workspace-guests.ts`. */
export type CreateGuestPageRegistry = (owner: GuestPageOwner) => GuestPageRegistry;
