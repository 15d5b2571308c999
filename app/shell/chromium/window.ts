import type { Protocol } from 'devtools-protocol';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../events';
import type { PageNotice, PageSizes } from '../page-frames';
import type { ShellSession } from '../session';
import type { ShellTheme } from '../system';
import type { SystemDisplays } from '../system/displays';
import type { OverlayView, Rectangle, ShellWindow, WindowEvents, WindowOptions } from '../window';
import type { GuestService } from './guest-service';
import { ChromiumPage, type PageOptions } from './page';
import type { ProtocolSession } from './protocol-session';
import type { OpenedWindow, WindowBrowser } from './window-browser';

export interface WindowParts {
  browser: WindowBrowser;
  page: Omit<PageOptions, 'host' | 'onNotice' | 'scripts'>;
  scripts: PageOptions['scripts'];
  theme: ShellTheme;
  displays: SystemDisplays;
  guests: GuestService;
}

/** Where the window is shown at the moment; a crash of the browser takes it away. */
interface Place {
  session: ProtocolSession;
  windowId: Promise<number>;
  leave: Unsubscribe;
}

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>;

/** How long a window may be smaller than allowed while the user still drags its edge. */
const SETTLING_MS = 200;

/** Time for whoever creates a window to show it once it is ready. */
const HIDING_MS = 1000;

const UNSEEN_DIALOG_MS = 1000;

let lastId = 0;

export class ChromiumWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly id = ++lastId;
  readonly contents: ChromiumPage;
  private hosting: Promise<ProtocolSession> | null = null;
  private place: Place | null = null;
  private area: PageSizes & { x: number; y: number };
  private minimum: { width: number; height: number };
  /** The page's size in a window that has just opened. */
  private wanted: { width: number; height: number } | null = null;
  private fixedSize: { width: number; height: number } | null = null;
  private isMaximizable = true;
  private isFullScreenable = true;
  private windowState: WindowState = 'normal';
  private destroyed = false;
  private visible = false;
  private focused = false;
  private settling: NodeJS.Timeout | undefined;
  private child: ChromiumWindow | null = null;

  constructor(
    private readonly options: WindowOptions,
    private readonly parts: WindowParts,
  ) {
    super();
    const { width, height, minimumWidth = 0, minimumHeight = 0, parent } = options;
    this.area = { x: 0, y: 0, width, height, frameWidth: 0, frameHeight: 0 };
    this.minimum = { width: minimumWidth, height: minimumHeight };
    if (options.resizable === false) this.fixedSize = { width, height };
    this.contents = new ChromiumPage({
      ...parts.page,
      scripts: parts.scripts,
      host: () => this.host(),
      onNotice: (notice) => this.hear(notice),
    });
    if (options.allowsGuests) parts.guests.serve(this.contents, options.guestScript);
    if (parent instanceof ChromiumWindow) parent.yieldTo(this);
    const stopWaiting = this.contents.on('load-finished', () => {
      stopWaiting();
      this.emit('ready-to-show');
      if (parts.browser.isHeadless) return;
      // The browser shows every window at once. One that nobody wants to see goes out of sight.
      setTimeout(() => {
        if (!this.visible && !this.destroyed) this.minimize();
      }, HIDING_MS).unref();
    });
    this.host().catch((error) => {
      console.error('[shell] The window did not open:', error);
      this.destroy();
    });
  }

  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible && !this.destroyed;
  isFocused = () => this.focused && !this.destroyed;
  isMinimized = () => this.windowState === 'minimized';
  isFullScreen = () => this.windowState === 'fullscreen';

  bounds(): Rectangle {
    const { x, y, width, height } = this.area;
    return { x, y, width, height };
  }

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

  minimize = () => this.changeState('minimized');
  restore(): void {
    if (this.isMinimized()) this.changeState('normal');
  }

  setFullScreen(fullScreen: boolean): void {
    if (fullScreen && !this.isFullScreenable) return;
    this.changeState(fullScreen ? 'fullscreen' : 'normal');
  }

  close(): void {
    if (!this.destroyed && !this.isHeldBack('close-requested')) this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    clearTimeout(this.settling);
    const { place } = this;
    this.place = null;
    place?.leave();
    if (place) closeTarget(place.session);
    if (this.options.parent instanceof ChromiumWindow) this.options.parent.yieldTo(null);
    this.contents.discard();
    this.emit('closed');
  }

  setBounds(bounds: Rectangle): void {
    const { frameWidth, frameHeight } = this.area;
    const width = Math.max(bounds.width, this.minimum.width);
    const height = Math.max(bounds.height, this.minimum.height);
    if (this.fixedSize) this.fixedSize = { width, height };
    this.area = { ...this.area, ...bounds, width, height };
    this.order({
      left: bounds.x,
      top: bounds.y,
      width: width + frameWidth,
      height: height + frameHeight,
    });
  }

  setMinimumSize(width: number, height: number): void {
    this.minimum = { width, height };
    this.settle();
  }

  setResizable(resizable: boolean): void {
    const { width, height } = this.area;
    this.fixedSize = resizable ? null : { width, height };
  }

  setMaximizable(maximizable: boolean): void {
    this.isMaximizable = maximizable;
    this.settle();
  }

  setFullScreenable(fullScreenable: boolean): void {
    this.isFullScreenable = fullScreenable;
    this.settle();
  }

  /** Only macOS shows anything behind the page. */
  setBackground(): void {}
  setVibrancy(): void {}

  addView(session: ShellSession): OverlayView {
    return this.parts.guests.addView(this.contents, session);
  }

  /** A dialog in front takes this window's input until it is gone. */
  private yieldTo(child: ChromiumWindow | null): void {
    this.child = child;
    this.place?.session
      .send('Input.setIgnoreInputEvents', { ignore: child !== null })
      .catch(() => {});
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
    const { title, background, parent } = this.options;
    const [opened, script] = await Promise.all([
      this.parts.browser.open({
        title,
        background,
        width: this.area.width,
        height: this.area.height,
      }),
      this.contents.script,
    ]);
    const { session, startPage } = opened;
    this.wanted = { width: this.area.width, height: this.area.height };
    if (this.destroyed) {
      closeTarget(session);
      throw new Error('The window is closed.');
    }
    const { ready, release } = this.contents.adopt(session, startPage, script);
    const subscriptions = [
      release,
      session.on('Page.javascriptDialogOpening', (dialog) => this.answerDialog(session, dialog)),
      session.connection.on('Target.detachedFromTarget', ({ sessionId }) => {
        if (sessionId === session.id) this.lose(opened);
      }),
      session.connection.onClose(() => this.lose(opened)),
      this.parts.theme.on('changed', () => this.applyTheme(session)),
    ];
    const window = session.connection.send('Browser.getWindowForTarget', {
      targetId: session.targetId,
    });
    this.place = {
      session,
      windowId: window.then(({ windowId }) => windowId),
      leave: () => {
        for (const end of subscriptions) end();
      },
    };
    this.applyTheme(session);
    window.then(({ bounds }) => this.arrange(bounds, parent?.bounds())).catch(() => {});
    if (this.child) this.yieldTo(this.child);
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    await ready;
    return session;
  }

  /** A browser that already runs gives a window whatever size its last one had. */
  private arrange(bounds: Protocol.Browser.Bounds, parent: Rectangle | undefined): void {
    const { width, height } = this.area;
    if (parent) {
      this.area.x = Math.round(parent.x + (parent.width - width) / 2);
      this.area.y = Math.round(parent.y + (parent.height - height) / 2);
      this.order({ left: this.area.x, top: this.area.y, width, height });
      return;
    }
    this.area.x = bounds.left ?? 0;
    this.area.y = bounds.top ?? 0;
    if (bounds.width !== width || bounds.height !== height) this.order({ width, height });
  }

  private applyTheme(session: ProtocolSession): void {
    const { source } = this.parts.theme;
    session
      .send('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value: source === 'system' ? '' : source }],
      })
      .catch(() => {});
  }

  private answerDialog(
    session: ProtocolSession,
    { type }: Protocol.Page.JavascriptDialogOpeningEvent,
  ): void {
    const answer = (accept: boolean) =>
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    if (type === 'beforeunload') {
      // The answer "stay" keeps the window, and we ask ourselves.
      const isChanging = this.contents.isChangingDocument();
      answer(isChanging);
      if (!isChanging) this.close();
    } else if (this.parts.browser.isHeadless) {
      // Nobody sees the question, and the page would stand still for ever. Whoever drives it may
      // still answer first.
      setTimeout(() => answer(false), UNSEEN_DIALOG_MS).unref();
    }
  }

  /** The window is gone and nobody here asked for it. */
  private async lose({ session, browser }: OpenedWindow): Promise<void> {
    const { place } = this;
    if (place?.session !== session) return;
    this.place = null;
    this.hosting = null;
    place.leave();
    this.changeFocus(false);
    // A browser that ends takes its pipe along; when only the window closes, it says so first.
    if (session.connection.isClosed) {
      const ending = await browser.ended();
      if (this.destroyed) return;
      const isCrash = typeof ending === 'number' && ending !== 0;
      this.contents.lose(isCrash ? 'crashed' : 'killed', isCrash ? ending : 0);
      // Someone has loaded a page into the window again, or closed it for good.
      if (this.hosting || this.destroyed) return;
    }
    if (this.isHeldBack('close-requested')) this.contents.load(this.contents.url()).catch(() => {});
    else this.destroy();
  }

  private hear(notice: PageNotice): void {
    if (notice.name === 'focus') this.changeFocus(notice.isFocused);
    if (notice.name === 'sizes') {
      this.parts.displays.learnScaleFactor(notice.scaleFactor);
      void this.follow(notice.sizes);
    }
  }

  private changeFocus(isFocused: boolean): void {
    if (isFocused === this.focused) return;
    this.focused = isFocused;
    this.emit(isFocused ? 'focus' : 'blur');
    if (isFocused && this.child) this.child.focus();
  }

  private async follow(sizes: PageSizes): Promise<void> {
    const before = this.area;
    const place = await this.readPlace();
    if (this.destroyed || !place || this.isMinimized()) return;
    const next = { ...sizes, x: place.left ?? before.x, y: place.top ?? before.y };
    const { wanted } = this;
    this.wanted = null;
    if (wanted && (wanted.width !== next.width || wanted.height !== next.height)) {
      // Only now is it known how much the window's own frame takes away from the page.
      this.area = { ...next, ...wanted };
      this.order({
        width: wanted.width + next.frameWidth,
        height: wanted.height + next.frameHeight,
      });
      return;
    }
    this.area = next;
    if (before.x !== next.x || before.y !== next.y) this.emit('move');
    if (before.width !== next.width || before.height !== next.height) this.emit('resize');
    this.settle();
  }

  private async readPlace(): Promise<Protocol.Browser.Bounds | null> {
    const { place } = this;
    if (!place) return null;
    try {
      const { bounds } = await place.session.connection.send('Browser.getWindowBounds', {
        windowId: await place.windowId,
      });
      this.windowState = bounds.windowState ?? 'normal';
      return bounds;
    } catch {
      // The window went meanwhile.
      return null;
    }
  }

  /** The browser knows no limits for a window, so a wrong size is put right when it rests. */
  private settle(): void {
    clearTimeout(this.settling);
    this.settling = setTimeout(() => {
      const { windowState, minimum, fixedSize, area } = this;
      const isForbidden =
        (windowState === 'maximized' && !this.isMaximizable) ||
        (windowState === 'fullscreen' && !this.isFullScreenable);
      if (isForbidden) this.changeState('normal');
      if (windowState !== 'normal') return;
      const width = fixedSize?.width ?? Math.max(area.width, minimum.width);
      const height = fixedSize?.height ?? Math.max(area.height, minimum.height);
      if (width !== area.width || height !== area.height) {
        this.order({ width: width + area.frameWidth, height: height + area.frameHeight });
      }
    }, SETTLING_MS).unref();
  }

  private changeState(windowState: WindowState): void {
    this.windowState = windowState;
    this.order({ windowState });
  }

  private order(bounds: Protocol.Browser.Bounds): void {
    const { place } = this;
    if (!place) return;
    place.windowId
      .then((windowId) =>
        place.session.connection.send('Browser.setWindowBounds', { windowId, bounds }),
      )
      .catch((error) => console.warn('[shell] The window kept its place:', error.message));
  }
}

function closeTarget({ connection, targetId }: ProtocolSession): void {
  connection.send('Target.closeTarget', { targetId }).catch(() => {});
}
