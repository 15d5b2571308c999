import type { GuestContents, PageContents, ShellImages, ShellSession } from '../../../shell';
import type { BrowserError } from '../contract/browser-url';
import type {
  BrowserGuestInteraction,
  BrowserGuestRegistration,
  BrowserGuestViewport,
  RefusedWish,
} from '../contract/browser-workspace';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from './browser-workspace-types';
import type { PageActor, PageUse } from './guest/page-use';

export type BrowserLoadResult = { ok: true } | { ok: false; error: BrowserError };

/** What the guests ask of the workspaces; the workspace service answers it. */
export interface GuestOwner {
  /** For the icons of pages. */
  readonly images: ShellImages;
  /** The live record: its tabs are read and changed in place. */
  getWorkspace(workspaceId: string): BrowserWorkspaceRecord | undefined;
  sessionOf(workspace: BrowserWorkspaceRecord, tab: BrowserTabRecord): ShellSession;
  /** A page opened a link: beside its tab without leaving it, or in its tab. */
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
  onWishRefused?(workspaceId: string, tabId: string, wish: RefusedWish): void;
  onGuestInteraction?(
    workspaceId: string,
    tabId: string,
    type: BrowserGuestInteraction['type'],
  ): void;
}

/** An agent sees the page as in a window of this size; it is drawn smaller where its pane is. */
export interface EmulatedViewport {
  width: number;
  height: number;
  scale: number;
}

/** What the workspace service asks of the guests, the live pages behind its tabs. */
export interface WorkspaceGuests {
  /** The window asked for a guest of this workspace, and the shell begins it, which may take long. */
  expect(workspaceId: string): void;
  /** The shell attached a guest to the window's page; only such guests can be registered. */
  admit(guest: GuestContents): void;

  /** Throws, with a sentence, when the guest is not the caller's or not this workspace's. */
  register(registration: BrowserGuestRegistration, caller: PageContents): void;
  unregister(registration: BrowserGuestRegistration, caller: PageContents): void;
  updateViewport(viewport: BrowserGuestViewport, caller: PageContents): void;

  /** The tab is in another workspace now, and its page goes on as it is. False where it has none. */
  move(tabId: string, from: string, to: string): boolean;

  /** The tab's live guest; waits for the window to register one. */
  ensure(workspaceId: string, tabId: string): Promise<GuestContents>;
  get(workspaceId: string, tabId: string): GuestContents | undefined;
  getViewport(workspaceId: string, tabId: string): { width: number; height: number } | undefined;

  /** For the tab's present guest, and until its user loads a page there. Null shows it as it is. */
  emulate(workspaceId: string, tabId: string, viewport: EmulatedViewport | null): Promise<void>;
  getEmulation(workspaceId: string, tabId: string): EmulatedViewport | undefined;

  /** Knows for whom each page is used. */
  readonly use: PageUse;

  /**
   * Never fails: the result and the tab say what went wrong. Writes, and tells the window. Without an
   * actor it is for whoever has used the page last.
   */
  load(
    workspace: BrowserWorkspaceRecord,
    tab: BrowserTabRecord,
    guest: GuestContents,
    url: string,
    actor: PageActor | null,
  ): Promise<BrowserLoadResult>;
  /** False where the page asks before it is left, and stays. */
  leave(workspaceId: string, tabId: string, actor: PageActor): Promise<boolean>;
  /** The workspaces in whose pages the user has written. */
  listWritten(): Promise<string[]>;
  /** Empties the tab's record and its guest, and ends a load on its way. The caller writes and tells. */
  blank(workspaceId: string, tab: BrowserTabRecord): void;

  /** The tab has been taken out of its workspace. */
  unregisterTab(workspaceId: string, tabId: string): void;
  /** The workspace is about to be removed. */
  clearWorkspace(workspaceId: string): void;
  /** Forgets every guest and fails every waiting call with this sentence. */
  clearAll(message: string): void;
}

/** `createWorkspaceGuests` in `guest/workspace-guests.ts` is one. */
export type CreateWorkspaceGuests = (owner: GuestOwner) => WorkspaceGuests;
