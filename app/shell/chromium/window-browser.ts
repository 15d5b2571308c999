import { randomUUID } from 'node:crypto';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import {
  BrowserProcess,
  createBrowserSwitchToDisableFeatures,
} from '../../../base/node/browser-process';
import { ProtocolSession } from '../../../base/node/browser-session';
import { assertBrowserVersionIsSupported } from '../../../base/node/find-browser';
import type { ThemeSource } from '../system';
import { openWithProgram } from '../system/open-with-program';
import { markBrowserStarted, waitForBrowserStart } from '../system/startup-progress';
import type { WindowOptions } from '../window';
import { applyRequiredBrowserPreferences } from './browser-preferences';
import { INTERFACE_ORIGIN } from './interface-server';
import { removeOldCaches } from './old-caches';
import { removeStaleProfileLock } from './stale-profile-lock';

export interface WindowBrowserOptions {
  executable: () => Promise<string>;
  profileFolder: () => string;
  /** The name under which the taskbar groups the application's windows. */
  applicationName: () => string;
  isHeadless: boolean;
  /** Returns the theme in which a window opens. Called for each new window. */
  theme: () => Promise<ThemeSource>;
  /**
   * The folder that contains the desktop theme "window-theme". The browser uses this theme, so that its colors match
   * our pages.
   */
  resourcesFolder: string;
  /** The port through which tests control the window, or 0 for any free port. */
  debuggingPort?: number;
}

export type WindowRequest = Pick<
  WindowOptions,
  'title' | 'width' | 'height' | 'place' | 'background'
>;

export interface OpenedWindow {
  session: ProtocolSession;
  browser: BrowserProcess;
  startPage: string;
  /** Whether the user has closed the window, or its browser has ended. */
  isGone: boolean;
}

const OPENING_TIMEOUT_MS = 30_000;

/** The screen size in headless mode. The browser's default is smaller than our windows. */
const HIDDEN_SCREEN = '--screen-info={1920x1080}';

export const WINDOW_SWITCHES = [
  '--hide-crash-restore-bubble',
  // Disables gestures that zoom the page or navigate away from it.
  '--disable-pinch',
  '--overscroll-history-navigation=0',
  createBrowserSwitchToDisableFeatures(
    // Lets the page send requests to this computer, because it needs local services and the shell's server.
    'LocalNetworkAccessChecks',
    // Prevents the browser from starting a process in advance for the next website, because the window never shows
    // another one.
    'SpareRendererForSitePerProcess',
  ),
];

/** The background color of the application's dark pages. `build/window-theme` contains the same color. */
export const DARK_BACKGROUND = { r: 23, g: 24, b: 29 };

const DEFAULT_BACKGROUND = `light-dark(#fff, rgb(${DARK_BACKGROUND.r} ${DARK_BACKGROUND.g} ${DARK_BACKGROUND.b}))`;

const TITLE_PADDING = ' '.repeat(300);

/** Returns the address of an empty page in the window's colors, which is shown until the real page has loaded. */
function createStartPage(
  { title, background = DEFAULT_BACKGROUND }: WindowRequest,
  theme: ThemeSource,
  token: string,
): string {
  const text = (value: string) => value.replace(/[<&]/g, (char) => `&#${char.charCodeAt(0)};`);
  const scheme = theme === 'system' ? 'light dark' : theme;
  const html =
    `<meta charset="utf-8"><meta name="color-scheme" content="${scheme}">` +
    `<title>${text(title)}</title><style>html{background:${text(background)}}</style>`;
  return `data:${TITLE_PADDING}text/html;${TITLE_PADDING}?${token},${encodeURIComponent(html)}`;
}

/**
 * Starts a server that accepts connections but never responds, so that the first window stays empty until the user
 * interface loads. The server must keep running, because the browser would show an error page if it couldn't connect.
 */
async function startSilentServer(): Promise<Server> {
  const server = createServer((socket) => socket.on('error', () => {}).resume());
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return server.unref();
}

/**
 * Returns the address of a page that never loads. It belongs to the same site as the user interface, so that the
 * browser starts the process for this site in advance.
 */
const getSilentPageAddress = (server: Server, token: string): string =>
  `${INTERFACE_ORIGIN}:${(server.address() as AddressInfo).port}/?${token}`;

/** Closes an empty window that the browser has opened in addition to the requested one. */
function closeDuplicateWindow({ session: { connection, targetId } }: OpenedWindow): void {
  connection.send('Target.closeTarget', { targetId }).catch(() => {});
}

function setTitle({ session }: OpenedWindow, title: string): void {
  const expression = `document.title = ${JSON.stringify(title)}`;
  session.send('Runtime.evaluate', { expression }).catch(() => {});
}

/**
 * The browser that shows the application's windows. Each window is opened by starting the browser with the same
 * profile: the first process keeps running, and later ones pass their window on to it and exit.
 */
export class WindowBrowser {
  private readonly browsers = new Set<BrowserProcess>();
  private readonly expectedWindows = new Map<string, (window: OpenedWindow) => void>();
  /**
   * Called with the address when the browser itself has opened a window, for example from the menu of a PDF file. The
   * window is then closed.
   */
  onUnexpectedWindow: (url: string) => void = () => {};
  private isClosing = false;
  private theme: ThemeSource = 'system';
  /** The first window, which `openFirst` opens in advance. Null once `open` has returned it. */
  private first: Promise<OpenedWindow> | null = null;

  constructor(private readonly options: WindowBrowserOptions) {}

  get isHeadless(): boolean {
    return this.options.isHeadless;
  }

  /**
   * Whether the browser was started with `--force-dark-mode`. If so, it reports a dark system theme, whatever the
   * actual setting.
   */
  get isForcedDark(): boolean {
    return this.theme === 'dark';
  }

  /**
   * Opens the first window in advance, so that `open` can return it later. Settles when the browser has been started,
   * or has failed to start.
   */
  async openFirst(request: WindowRequest): Promise<void> {
    this.first = this.openNew(request, true);
    const opened = this.first.then(
      () => {},
      () => {},
    );
    await Promise.race([waitForBrowserStart(), opened]);
  }

  open(request: WindowRequest): Promise<OpenedWindow> {
    const { first } = this;
    this.first = null;
    return first ?? this.openNew(request);
  }

  private async openNew(request: WindowRequest, isFirst = false): Promise<OpenedWindow> {
    const token = randomUUID();
    const arrival = new Promise<OpenedWindow>((resolve) =>
      this.expectedWindows.set(token, resolve),
    );
    const [executable, theme, silentServer] = await Promise.all([
      this.options.executable(),
      this.options.theme(),
      isFirst ? startSilentServer() : null,
    ]);
    if (this.browsers.size === 0) this.theme = theme;
    const startPage = silentServer
      ? getSilentPageAddress(silentServer, token)
      : createStartPage(request, theme, token);
    const deadline = Date.now() + OPENING_TIMEOUT_MS;
    try {
      while (Date.now() < deadline && !this.isClosing) {
        if (this.browsers.size === 0) await this.prepareProfile();
        const started = await this.start(executable, startPage, request);
        const window = await Promise.race([
          arrival,
          started.ended().then(async (ending) => {
            if (ending !== 0)
              throw new Error(`The browser exited unexpectedly (${ending}). ${started.complaint}`);
            // A process that exits with code 0 may have handed the window to a running browser, so wait a moment for
            // the window to appear.
            return Promise.race([arrival, delay(1000, null, { ref: false })]);
          }),
          delay(deadline - Date.now(), null, { ref: false }),
        ]);
        // The first window shows an empty page from `silentServer` until the user interface has loaded. This page needs
        // a title, because the browser would otherwise show its address.
        if (window && silentServer) setTitle(window, request.title);
        if (window) return window;
      }
    } finally {
      this.expectedWindows.set(token, closeDuplicateWindow);
    }
    throw new Error('The browser did not open a window.');
  }

  /** Closes all browsers after they have saved their cookies. */
  async close(): Promise<void> {
    this.isClosing = true;
    await Promise.all([...this.browsers].map((browser) => browser.close()));
  }

  private async prepareProfile(): Promise<void> {
    const folder = this.options.profileFolder();
    await removeStaleProfileLock(folder);
    await applyRequiredBrowserPreferences(folder).catch((error) =>
      console.warn('[shell] Could not update the browser’s preferences:', error),
    );
    void removeOldCaches(folder);
  }

  private async start(
    executable: string,
    startPage: string,
    { width, height, place }: WindowRequest,
  ): Promise<BrowserProcess> {
    const { isHeadless, debuggingPort } = this.options;
    const [running] = this.browsers;
    if (isHeadless && running) {
      await this.createHeadless(running, startPage, width, height);
      return running;
    }
    const profileFolder = this.options.profileFolder();
    const browser = BrowserProcess.launch({
      executable,
      profileFolder,
      arguments: [
        `--disk-cache-dir=${join(profileFolder, 'cache')}`,
        ...(isHeadless ? ['--headless', HIDDEN_SCREEN, startPage] : [`--app=${startPage}`]),
        `--class=${this.options.applicationName()}`,
        `--window-size=${width},${height}`,
        ...(place ? [`--window-position=${place.x},${place.y}`] : []),
        ...WINDOW_SWITCHES,
        ...(this.isForcedDark ? ['--force-dark-mode'] : []),
        ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
      ],
      env: this.desktopTheme(),
    });
    markBrowserStarted();
    this.browsers.add(browser);
    browser.connection.onClose(() => this.browsers.delete(browser));
    browser.connection.on('Target.attachedToTarget', (event) =>
      this.handleNewTarget(browser, event),
    );
    browser.connection
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => {});
    const version = await browser.connection.send('Browser.getVersion').catch(() => null);
    if (version) assertBrowserVersionIsSupported(version.product);
    return browser;
  }

  /**
   * Returns the environment variables that select a desktop theme with our colors. The theme's background fills the
   * window until its page has been drawn.
   */
  private desktopTheme(): Record<string, string> {
    if (this.theme === 'system') return {};
    return {
      GTK_THEME: this.theme === 'dark' ? 'Vostrel:dark' : 'Vostrel',
      GTK_DATA_PREFIX: join(this.options.resourcesFolder, 'window-theme'),
    };
  }

  private async createHeadless(
    browser: BrowserProcess,
    url: string,
    width: number,
    height: number,
  ): Promise<void> {
    await browser.connection.send('Target.createTarget', { url, width, height, newWindow: true });
  }

  /**
   * Opens an address in the user's browser. On macOS, the system might send the address back to this application, so
   * the browser is started directly.
   */
  private async openInUserBrowser(url: string): Promise<void> {
    if (process.platform !== 'darwin') return this.onUnexpectedWindow(url);
    await openWithProgram(await this.options.executable(), [url], 'your browser').catch((error) =>
      console.error('[shell] An address could not be opened:', error),
    );
  }

  private handleNewTarget(
    browser: BrowserProcess,
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
  ): void {
    const { connection } = browser;
    for (const [token, onArrival] of this.expectedWindows) {
      if (!targetInfo.url.includes(token)) continue;
      const session = new ProtocolSession(connection, sessionId, targetInfo.targetId);
      const window = { session, browser, startPage: targetInfo.url, isGone: false };
      const markAsGone = () => {
        window.isGone = true;
      };
      connection.onClose(markAsGone);
      connection.on('Target.detachedFromTarget', (event) => {
        if (event.sessionId === sessionId) markAsGone();
      });
      onArrival(window);
      return;
    }
    const { targetId, openerId, url } = targetInfo;
    const isStray = /^https?:/.test(url);
    if (openerId || isStray) {
      connection.send('Target.closeTarget', { targetId }).catch(() => {});
      if (!openerId && !url.startsWith(INTERFACE_ORIGIN)) void this.openInUserBrowser(url);
    } else {
      connection.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
      connection.send('Target.detachFromTarget', { sessionId }).catch(() => {});
    }
  }
}
