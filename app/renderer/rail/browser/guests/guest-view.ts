/*
 * Owns the page element of one browser tab and keeps the main process informed about it. The
 * constructor creates the element, and present() then supplies the visibility, position and size,
 * which are applied to the element and reported as its viewport. Once the element is attached, it
 * is registered under its contents id; viewport reports wait for that registration. A crash
 * removes the element and schedules a new one, to which the last presentation is applied. Callers
 * must finish with end(), which cancels a pending restart and unregisters the page.
 */
import {
  BROWSER_WORKSPACE_GUEST_CHANNELS,
  type BrowserTabRequest,
} from '../../../../features/browser-workspace/contract/browser-workspace';
import {
  GUEST_ELEMENT,
  type GuestElementEvents,
  type GuestElementProperties,
} from '../../../../shared/guest-element';
import type { getBrowserWorkspacesApi } from '../../../services/platform/main-process';
import { NO_CRASH, planRetryAfterCrash } from './crash-retries';
import type { Bounds, Size } from './use-page-area';

type Workspaces = NonNullable<ReturnType<typeof getBrowserWorkspacesApi>>;
type GuestElement = HTMLElement & GuestElementProperties;

export interface GuestTab extends BrowserTabRequest {
  partition: string;
}

export interface Presentation {
  /** Whether the page belongs to the active tab of the visible panel. */
  isActive: boolean;
  isLoading: boolean;
  /** Where the page is shown within the side panel, or null while it is in the background. */
  bounds: Bounds | null;
  restingSize: Size;
}

const isFocused = (element: Element) => document.activeElement === element;

/**
 * The live page of a tab. Its element never moves within the document, because that would reload the page. If the
 * page's process crashes, the element is created again.
 */
export class GuestView {
  private element: GuestElement | null = null;
  /**
   * The contents id that the main process has accepted, or null while no registration of the
   * current element has succeeded.
   */
  private registeredId: number | null = null;
  private presentation: Presentation | null = null;
  /**
   * The last viewport sent, as JSON text, so that an unchanged size isn't reported again on every
   * render.
   */
  private reported = '';
  private retries = NO_CRASH;
  private retry: ReturnType<typeof setTimeout> | undefined;
  private hasGivenUp = false;
  private mustRestoreFocus = false;
  /** Whether the page's chat has moved to another folder since the page was last visible. */
  private isMoving = false;

  constructor(
    private readonly place: HTMLElement,
    private readonly workspaces: Workspaces,
    private tab: GuestTab,
    private readonly onInteraction: () => void,
  ) {
    this.create();
  }

  present(presentation: Presentation): void {
    // Must be computed before the stored presentation is replaced. Only the step from not loading
    // to loading counts, so repeated calls during one load don't reset the retries.
    const beginsToLoad = presentation.isLoading && !this.presentation?.isLoading;
    this.presentation = presentation;
    // The page had crashed too often to be restarted automatically, but the user is reloading it now, so allow restarts
    // again.
    if (this.hasGivenUp && beginsToLoad) {
      this.retries = NO_CRASH;
      this.create();
    }
    this.updateElement();
  }

  setWorkspace(workspaceId: string): void {
    if (workspaceId === this.tab.workspaceId) return;
    this.tab = { ...this.tab, workspaceId };
    this.isMoving = true;
    // If the first registration is still pending, nothing is sent here: register() notices the
    // changed workspace when its reply arrives and registers again.
    if (this.element && this.registeredId !== null) void this.register(this.element);
  }

  end(): void {
    clearTimeout(this.retry);
    this.remove();
  }

  private create(): void {
    // Cleared here so that later calls of present() don't create a second element.
    this.hasGivenUp = false;
    const element = document.createElement(GUEST_ELEMENT) as GuestElement;
    element.setAttribute('src', 'about:blank');
    element.setAttribute('partition', this.tab.partition);
    element.setAttribute('allowpopups', '');
    element.dataset.tabId = this.tab.tabId;
    const listen = <Name extends keyof GuestElementEvents>(
      name: Name,
      listener: (detail: GuestElementEvents[Name]) => void,
    ) =>
      element.addEventListener(name, (event) => {
        // Ignores late events from an element that has already been removed or replaced, which
        // would otherwise register a dead page or count a crash twice.
        if (element === this.element) listener((event as CustomEvent).detail);
      });
    listen('guest-attached', () => void this.register(element));
    listen('guest-document-ready', () => void this.register(element));
    listen('guest-process-gone', () => this.recover());
    listen('guest-message', ({ channel }) => {
      if (channel === BROWSER_WORKSPACE_GUEST_CHANNELS.interaction) this.onInteraction();
    });
    this.element = element;
    // Styles the element before it enters the document, so a restarted page has its size and inert
    // state from the start. During construction there is no presentation yet, and this call does
    // nothing.
    this.updateElement();
    this.place.append(element);
  }

  private remove(): void {
    this.element?.remove();
    this.element = null;
    if (this.registeredId !== null) this.unregister(this.registeredId);
    this.registeredId = null;
  }

  private recover(): void {
    this.remove();
    // Crashes within 30 seconds of the first one are counted together: the third waits 250 * 2 **
    // 2 = 1000 ms, and the fourth gets null, which stops automatic restarts.
    const { retries, delayMs } = planRetryAfterCrash(this.retries, Date.now());
    this.retries = retries;
    if (delayMs === null) this.hasGivenUp = true;
    else this.retry = setTimeout(() => this.create(), delayMs);
  }

  private async register(element: GuestElement): Promise<void> {
    const webContentsId = element.contentsId;
    // Read before the wait, because the size may change until the reply arrives. This is the size
    // that the main process is told.
    const { viewport } = this;
    const registration = { ...this.tabReference, webContentsId, ...viewport };
    const answer = await this.workspaces.registerWebView(registration).catch(() => null);
    if (!answer?.success) return;
    // The page was closed or has crashed during the wait. remove() didn't know this id yet, so it
    // has to be unregistered here.
    if (element !== this.element) {
      this.unregister(webContentsId);
      return;
    }
    this.registeredId = webContentsId;
    if (registration.workspaceId !== this.tab.workspaceId) return this.register(element);
    // Marks the size sent with the registration as reported. The call after it then sends an
    // update only if the size changed during the wait.
    this.reported = JSON.stringify(viewport);
    this.reportViewport();
  }

  private unregister(webContentsId: number): void {
    this.workspaces.unregisterWebView({ ...this.tabReference, webContentsId }).catch(() => {});
  }

  private get tabReference(): BrowserTabRequest {
    const { workspaceId, tabId } = this.tab;
    return { workspaceId, tabId };
  }

  private get viewport() {
    if (!this.presentation) return null;
    const { width, height } = this.presentation.bounds ?? this.presentation.restingSize;
    return { viewportWidth: width, viewportHeight: height };
  }

  private reportViewport(): void {
    const { registeredId: webContentsId, viewport } = this;
    const text = JSON.stringify(viewport);
    if (webContentsId === null || !viewport || text === this.reported) return;
    this.reported = text;
    const report = { ...this.tabReference, webContentsId, ...viewport };
    this.workspaces.updateWebViewViewport(report).catch(() => {});
  }

  private updateElement(): void {
    const { element, presentation } = this;
    if (!element || !presentation) return;
    const { isActive, bounds, restingSize } = presentation;
    const isInteractive = isActive && bounds !== null;
    const classes = [isActive ? 'is-active' : 'is-inactive', ...(bounds ? [] : ['is-background'])];
    element.className = ['browser-workspace__webview', ...classes].join(' ');
    element.dataset.active = String(isActive);
    element.ariaHidden = String(!isInteractive);
    if (!isInteractive) {
      // The focus is worth remembering if the page keeps its place in the panel, for example
      // during a reload, or if its chat is moving. Otherwise an earlier claim to the focus is
      // dropped. The old flag is kept because the blur below makes the next check of isFocused
      // fail.
      const isHiddenBriefly = bounds !== null || this.isMoving;
      this.mustRestoreFocus = isHiddenBriefly && (this.mustRestoreFocus || isFocused(element));
      element.blur();
    }
    element.inert = !isInteractive;

    const { left, top, width, height } = bounds ?? { left: 0, top: 0, ...restingSize };
    const { style } = element;
    style.position = bounds ? 'fixed' : 'absolute';
    style.left = `${left}px`;
    style.top = `${top}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    this.reportViewport();
    if (isInteractive) this.isMoving = false;
    if (isInteractive && this.mustRestoreFocus) {
      this.mustRestoreFocus = false;
      // Takes the focus back only if nothing else has it, so a field that the user has entered in
      // the meantime keeps it.
      if (isFocused(document.body)) element.focus({ preventScroll: true });
    }
  }
}
