import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../../../base/node/browser-session';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../events';
import { DIALOG_IN_FRONT, type PageNotice } from '../page-messages';
import type { ShellSession } from '../session';
import type { ShellTheme } from '../system';
import { markFirstWindowLoaded } from '../system/startup-progress';
import type { OverlayView, ShellWindow, WindowEvents, WindowOptions } from '../window';
import type { GuestPageService } from './guest-service';
import { ChromiumPage, type PageOptions } from './page';
import { DARK_BACKGROUND, type OpenedWindow, type WindowBrowser } from './window-browser';
import { WindowFrame } from './window-frame';

export interface WindowParts {
  browser: WindowBrowser;
  page: Omit<PageOptions, 'host' | 'onNotice' | 'scripts'>;
  scripts: PageOptions['scripts'];
  theme: ShellTheme;
  guests: GuestPageService;
  /** Called when the browser can't show the window, which is then closed. */
  onUnopened: (error: Error) => void;
}

/** The connection to the browser's window that currently shows the page. It is lost when the browser crashes. */
interface BrowserWindow {
  session: ProtocolSession;
  leave: Unsubscribe;
}

const MINIMIZE_DELAY_MS = 1000;

/** How long a dialog stays open if no window is visible. */
const UNSEEN_DIALOG_MS = 1000;

/** How long to wait for the desktop to bring a window to the front. */
const COMING_FORWARD_MS = 500;

let lastId = 0;

export class ChromiumWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly id = ++lastId;
  readonly contents: ChromiumPage;
  private hosting: Promise<ProtocolSession> | null = null;
  private place: BrowserWindow | null = null;
  private readonly frame: WindowFrame;
  private destroyed = false;
  private visible = false;
  private focused = false;
  private child: ChromiumWindow | null = null;
  private isLeadingToDialog = false;

  constructor(
    private readonly options: WindowOptions,
    private readonly parts: WindowParts,
  ) {
    super();
    const { parent } = options;
    this.frame = new WindowFrame(options, (change) => this.emit(change));
    this.contents = new ChromiumPage({
      ...parts.page,
      scripts: parts.scripts,
      host: () => this.host(),
      onNotice: (notice) => this.handleNotice(notice),
    });
    if (!parent) parts.browser.onUnexpectedWindow = (url) => this.contents.requestWindow(url);
    if (options.allowsGuests) parts.guests.serve(this.contents, options.guestScript);
    if (parent instanceof ChromiumWindow) parent.setDialogInFront(this);
    this.contents.on('load-finished', () => this.setDialogInFront(this.child));
    const stopWaiting = this.contents.on('load-finished', () => {
      stopWaiting();
      markFirstWindowLoaded();
      this.emit('ready-to-show');
      if (parts.browser.isHeadless) return;
      // Browsers can't open a hidden window. If the application hasn't called `show` after a moment, minimizes the
      // window instead.
      setTimeout(() => {
        if (!this.visible && !this.destroyed) this.minimize();
      }, MINIMIZE_DELAY_MS).unref();
    });
    this.host().catch(() => {});
  }

  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible && !this.destroyed;
  isFocused = () => this.focused && !this.destroyed;
  isMinimized = () => this.frame.isMinimized();
  isMaximized = () => this.frame.isMaximized();
  isFullScreen = () => this.frame.isFullScreen();
  bounds = () => this.frame.bounds();
  minimize = () => this.frame.minimize();
  maximize = () => this.frame.maximize();
  restore = () => this.frame.restore();
  setFullScreen: ShellWindow['setFullScreen'] = (...args) => this.frame.setFullScreen(...args);
  setBounds: ShellWindow['setBounds'] = (...args) => this.frame.setBounds(...args);
  setMinimumSize: ShellWindow['setMinimumSize'] = (...args) => this.frame.setMinimumSize(...args);
  setMaximizable: ShellWindow['setMaximizable'] = (...args) => this.frame.setMaximizable(...args);
  setFullScreenable: ShellWindow['setFullScreenable'] = (...args) =>
    this.frame.setFullScreenable(...args);

  /** Does nothing: browser windows are always resizable, and undoing the user's resizing would only annoy them. */
  setResizable(): void {}

  show(): void {
    if (this.visible || this.destroyed) return;
    this.visible = true;
    this.restore();
    this.emit('show');
    this.focus();
  }

  focus(): void {
    if (this.child) this.child.focus();
    else this.place?.session.send('Page.bringToFront').catch(() => {});
  }

  close(): void {
    void this.frame.follow();
    if (this.child) void this.bringDialogToFront(this.child);
    else if (!this.destroyed && !this.isPreventedByListener('close-requested')) this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.frame.close();
    const { place } = this;
    this.place = null;
    place?.leave();
    if (place) closeTarget(place.session);
    if (this.options.parent instanceof ChromiumWindow) this.options.parent.setDialogInFront(null);
    this.contents.discard();
    this.emit('closed');
  }

  addView(session: ShellSession): OverlayView {
    return this.parts.guests.addView(this.contents, session);
  }

  /**
   * Blocks the input of this window while a dialog is in front of it. `child` is the dialog, or null when it has
   * closed.
   */
  private setDialogInFront(child: ChromiumWindow | null): void {
    this.child = child;
    this.contents.send(DIALOG_IN_FRONT, child !== null);
  }

  /**
   * Brings a dialog to the front. Some desktops don't let an open window come forward, so the dialog is closed and
   * opened again if necessary.
   */
  private async bringDialogToFront(dialog: ChromiumWindow): Promise<void> {
    if (this.isLeadingToDialog) return;
    this.isLeadingToDialog = true;
    dialog.focus();
    await delay(COMING_FORWARD_MS, null, { ref: false });
    const isRefused = this.focused && dialog.isVisible() && !this.parts.browser.isHeadless;
    if (isRefused) await dialog.reopen();
    this.isLeadingToDialog = false;
  }

  private async reopen(): Promise<void> {
    const { place } = this;
    if (!place || this.destroyed) return;
    this.leavePlace(place);
    closeTarget(place.session);
    await this.contents.load(this.contents.url()).catch(() => {});
  }

  private leavePlace({ leave }: BrowserWindow): void {
    this.place = null;
    this.hosting = null;
    leave();
    this.frame.close();
  }

  private host(): Promise<ProtocolSession> {
    if (this.destroyed) return Promise.reject(new Error('The window is closed.'));
    if (!this.hosting) {
      const hosting = this.open();
      this.hosting = hosting;
      hosting.catch(() => {
        if (this.hosting === hosting) this.hosting = null;
      });
    }
    return this.hosting;
  }

  private async open(): Promise<ProtocolSession> {
    const { title, background, parent, place } = this.options;
    const { width, height } = this.bounds();
    const [opened, script] = await Promise.all([
      this.parts.browser.open({ title, background, width, height, place }),
      this.contents.script,
    ]).catch((error) => {
      if (!this.destroyed) this.parts.onUnopened(error);
      this.destroy();
      throw error;
    });
    const { session, startPage } = opened;
    if (this.destroyed) {
      closeTarget(session);
      throw new Error('The window is closed.');
    }
    // Opens another window if this one was closed before the event listeners were added. This can happen to the first
    // window, because it is opened in advance.
    if (opened.isGone) return this.open();
    const subscriptions = [
      this.contents.attachTo(session, startPage, script),
      session.on('Page.javascriptDialogOpening', (dialog) => this.answerDialog(session, dialog)),
      session.connection.on('Target.detachedFromTarget', ({ sessionId }) => {
        if (sessionId === session.id) this.handleBrowserWindowLoss(opened);
      }),
      session.connection.onClose(() => this.handleBrowserWindowLoss(opened)),
      this.parts.theme.on('changed', () => void this.applyTheme(session)),
    ];
    this.place = {
      session,
      leave: () => {
        for (const end of subscriptions) end();
      },
    };
    void this.applyTheme(session);
    this.frame.open(session.connection, session.targetId, parent?.bounds()).catch(() => {});
    // Resumes the new page a moment later, so that the caller can first start to load the real address. Otherwise, the
    // user would briefly see an empty page.
    setImmediate(() => session.send('Runtime.runIfWaitingForDebugger').catch(() => {}));
    return session;
  }

  private async applyTheme(session: ProtocolSession): Promise<void> {
    const { browser, theme } = this.parts;
    const isThemeKnown = browser.isForcedDark || theme.hasSystemChanged;
    const system = isThemeKnown ? (theme.prefersDark() ? 'dark' : 'light') : '';
    const value = theme.source === 'system' ? system : theme.source;
    session
      .send('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value }],
      })
      .catch(() => {});
    const isDark = value ? value === 'dark' : await prefersDark(session).catch(() => false);
    const color = isDark ? DARK_BACKGROUND : undefined;
    session.send('Emulation.setDefaultBackgroundColorOverride', { color }).catch(() => {});
  }

  private answerDialog(
    session: ProtocolSession,
    { type }: Protocol.Page.JavascriptDialogOpeningEvent,
  ): void {
    const answer = (accept: boolean) =>
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (type === 'beforeunload') {
      const isChanging = this.contents.isChangingDocument();
      answer(isChanging);
      if (!isChanging) this.close();
    } else if (this.parts.browser.isHeadless) {
      // Dismisses the dialog, which would block the page forever, because nobody can answer it without a visible
      // window. The delay gives a test that controls the page the time to answer first.
      setTimeout(() => answer(false), UNSEEN_DIALOG_MS).unref();
    }
  }

  /** Handles a browser window that has closed without a request by the application. */
  private async handleBrowserWindowLoss({ session, browser }: OpenedWindow): Promise<void> {
    const { place } = this;
    if (place?.session !== session) return;
    this.leavePlace(place);
    this.changeFocus(false);
    // If the connection is closed, the whole browser has exited, not only this window.
    if (session.connection.isClosed) {
      const ending = await browser.ended();
      if (this.destroyed) return;
      const isCrash = typeof ending === 'number' && ending !== 0;
      this.contents.handleProcessEnd(isCrash ? 'crashed' : 'killed', isCrash ? ending : 0);
      if (this.hosting || this.destroyed) return;
    }
    if (this.isPreventedByListener('close-requested'))
      this.contents.load(this.contents.url()).catch(() => {});
    else this.destroy();
  }

  private handleNotice(notice: PageNotice): void {
    if (notice.name === 'focus') {
      this.changeFocus(notice.isFocused);
      if (notice.isFocused && this.child) void this.bringDialogToFront(this.child);
    }
    if (notice.name === 'sizes') void this.frame.follow(notice.sizes);
    if (notice.name === 'visibility') void this.followVisibility(notice.isVisible);
  }

  /**
   * Focuses a window that the user has restored after minimizing it. Otherwise, its page wouldn't receive key presses.
   */
  private async followVisibility(isVisible: boolean): Promise<void> {
    const wasMinimized = this.isMinimized();
    await this.frame.follow();
    if (isVisible && wasMinimized && !this.focused) this.focus();
  }

  private changeFocus(isFocused: boolean): void {
    if (isFocused === this.focused) return;
    this.focused = isFocused;
    this.emit(isFocused ? 'focus' : 'blur');
  }
}

/** Returns whether the browser assumes that the desktop's theme is dark. */
async function prefersDark(session: ProtocolSession): Promise<boolean> {
  const expression = `matchMedia('(prefers-color-scheme: dark)').matches`;
  const { result } = await session.send('Runtime.evaluate', { expression });
  return result.value === true;
}

function closeTarget({ connection, targetId }: ProtocolSession): void {
  connection.send('Target.closeTarget', { targetId }).catch(() => {});
}
