import { randomUUID } from 'node:crypto';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { BrowserProcess, withoutFeatures } from '../../../base/node/browser-process';
import { ProtocolSession } from '../../../base/node/browser-session';
import { refuseOldBrowser } from '../../../base/node/find-browser';
import type { ThemeSource } from '../system';
import { afterLaunch, markLaunched } from '../system/after-start';
import { handOver } from '../system/hand-over';
import type { WindowOptions } from '../window';
import { settleBrowserPreferences } from './browser-preferences';
import { INTERFACE_ORIGIN } from './interface-server';
import { removeOldCaches } from './old-caches';
import { removeStaleProfileLock } from './stale-profile-lock';

export interface WindowBrowserOptions {
  executable: () => Promise<string>;
  profileFolder: () => string;
  /** The name under which the desktop groups the windows. */
  applicationName: () => string;
  isHeadless: boolean;
  /** In which theme the window opens; asked when the browser starts. */
  theme: () => Promise<ThemeSource>;
  /** The desktop's theme for the browser lies here, in the colours of our pages. */
  resourcesFolder: string;
  /** Tests drive the window from outside through this port; 0 takes a free one. */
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
  /** Its user has closed it, or its browser has ended. */
  isGone: boolean;
}

const PATIENCE_MS = 30_000;

/** The one that a browser makes up by itself is smaller than a window. */
const HIDDEN_SCREEN = '--screen-info={1920x1080}';

export const WINDOW_SWITCHES = [
  '--hide-crash-restore-bubble',
  // Gestures that enlarge the page, or leave it.
  '--disable-pinch',
  '--overscroll-history-navigation=0',
  withoutFeatures(
    // The page speaks with services and with our own listener on this computer.
    'LocalNetworkAccessChecks',
    // A process for the next website, in a window that stays on one: it would start beside the page.
    'SpareRendererForSitePerProcess',
  ),
];

/** That of the application's dark pages; `build/window-theme` has it, too. */
export const DARK_PAPER = { r: 23, g: 24, b: 29 };

const PAPER = `light-dark(#fff, rgb(${DARK_PAPER.r} ${DARK_PAPER.g} ${DARK_PAPER.b}))`;

/** More than any title bar is wide. */
const BLANK = ' '.repeat(300);

/** An empty page in the window's own colours, until the real one is there. */
function startPageOf(
  { title, background = PAPER }: WindowRequest,
  theme: ThemeSource,
  token: string,
): string {
  const text = (value: string) => value.replace(/[<&]/g, (char) => `&#${char.charCodeAt(0)};`);
  const scheme = theme === 'system' ? 'light dark' : theme;
  const html =
    `<meta charset="utf-8"><meta name="color-scheme" content="${scheme}">` +
    `<title>${text(title)}</title><style>html{background:${text(background)}}</style>`;
  // Until the page is there, the browser names the window after what stands before the question mark.
  return `data:${BLANK}text/html;${BLANK}?${token},${encodeURIComponent(html)}`;
}

/**
 * Whoever asks here waits in vain, for as long as the application runs: the browser may ask long after the
 * window is there, and would show that nobody answers.
 */
async function listenInSilence(): Promise<Server> {
  const server = createServer((socket) => socket.on('error', () => {}).resume());
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return server.unref();
}

/**
 * A page that never comes, on the interface's own site. The browser starts a process for each site, and so
 * has the one for the interface ready when the window is sent there.
 */
const silentPageOf = (server: Server, token: string): string =>
  `${INTERFACE_ORIGIN}:${(server.address() as AddressInfo).port}/?${token}`;

/** Nobody would ever send it to a page. */
function closeUnawaited({ session: { connection, targetId } }: OpenedWindow): void {
  connection.send('Target.closeTarget', { targetId }).catch(() => {});
}

function setTitle({ session }: OpenedWindow, title: string): void {
  const expression = `document.title = ${JSON.stringify(title)}`;
  session.send('Runtime.evaluate', { expression }).catch(() => {});
}

/**
 * The browser that shows the application's windows. Each window is a start of the browser on the
 * one profile: the first stays, later ones hand their window over to it and end.
 */
export class WindowBrowser {
  private readonly browsers = new Set<BrowserProcess>();
  private readonly arrivals = new Map<string, (window: OpenedWindow) => void>();
  /** Hears where the browser itself would go in a window of its own: by the menu of a PDF file, for one. */
  onStrayWindow: (url: string) => void = () => {};
  private isClosing = false;
  private theme: ThemeSource = 'system';
  /** Opened before there was anybody to take it. */
  private first: Promise<OpenedWindow> | null = null;

  constructor(private readonly options: WindowBrowserOptions) {}

  get isHeadless(): boolean {
    return this.options.isHeadless;
  }

  /** The browser then takes the system itself for dark. */
  get isForcedDark(): boolean {
    return this.theme === 'dark';
  }

  /** Opens the window that `open` will answer first. Settles once the browser runs, or can't. */
  async openFirst(request: WindowRequest): Promise<void> {
    this.first = this.openNew(request, true);
    // Whoever takes the window hears of a failure.
    const opened = this.first.then(
      () => {},
      () => {},
    );
    await Promise.race([afterLaunch(), opened]);
  }

  open(request: WindowRequest): Promise<OpenedWindow> {
    const { first } = this;
    this.first = null;
    return first ?? this.openNew(request);
  }

  private async openNew(request: WindowRequest, isFirst = false): Promise<OpenedWindow> {
    const token = randomUUID();
    const arrival = new Promise<OpenedWindow>((resolve) => this.arrivals.set(token, resolve));
    const [executable, theme, silence] = await Promise.all([
      this.options.executable(),
      this.options.theme(),
      isFirst ? listenInSilence() : null,
    ]);
    if (this.browsers.size === 0) this.theme = theme;
    const startPage = silence ? silentPageOf(silence, token) : startPageOf(request, theme, token);
    const deadline = Date.now() + PATIENCE_MS;
    try {
      while (Date.now() < deadline && !this.isClosing) {
        if (this.browsers.size === 0) await this.prepareProfile();
        const started = await this.start(executable, startPage, request);
        const window = await Promise.race([
          arrival,
          started.ended().then(async (ending) => {
            if (ending !== 0)
              throw new Error(`The browser ended (${ending}). ${started.complaint}`);
            // It has handed the window over to one that runs. If that is the browser of an earlier
            // run that is still closing, the window is lost with it.
            return Promise.race([arrival, delay(1000, null, { ref: false })]);
          }),
          delay(deadline - Date.now(), null, { ref: false }),
        ]);
        // The browser would name it after the address of the page that never comes.
        if (window && silence) setTitle(window, request.title);
        if (window) return window;
      }
    } finally {
      // Where the browser was slow, it was started again for the window, and opens that twice.
      this.arrivals.set(token, closeUnawaited);
    }
    throw new Error('The browser did not open a window.');
  }

  /** Lets every browser write its cookies first. */
  async close(): Promise<void> {
    this.isClosing = true;
    await Promise.all([...this.browsers].map((browser) => browser.close()));
  }

  private async prepareProfile(): Promise<void> {
    const folder = this.options.profileFolder();
    await removeStaleProfileLock(folder);
    await settleBrowserPreferences(folder).catch((error) =>
      console.warn('[shell] The browser may offer to save passwords:', error),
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
    markLaunched();
    this.browsers.add(browser);
    browser.connection.onClose(() => this.browsers.delete(browser));
    browser.connection.on('Target.attachedToTarget', (event) => this.receive(browser, event));
    browser.connection
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => {});
    // One that only hands its window over to the first ends without an answer.
    const version = await browser.connection.send('Browser.getVersion').catch(() => null);
    if (version) refuseOldBrowser(version.product);
    return browser;
  }

  /** What the desktop, and then the browser, fill the window with until its page has drawn. */
  private desktopTheme(): Record<string, string> {
    // The browser may learn from the desktop's own theme whether the system is dark.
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
   * macOS brings an address for the user's browser to any running instance of that program, and the window
   * may be one: to ask the system again would bring it back here. Without our profile, the program is the
   * user's own.
   */
  private async passOn(url: string): Promise<void> {
    if (process.platform !== 'darwin') return this.onStrayWindow(url);
    await handOver(await this.options.executable(), [url], 'your browser').catch((error) =>
      console.error('[shell] An address could not be opened:', error),
    );
  }

  private receive(
    browser: BrowserProcess,
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
  ): void {
    const { connection } = browser;
    for (const [token, welcome] of this.arrivals) {
      if (!targetInfo.url.includes(token)) continue;
      const session = new ProtocolSession(connection, sessionId, targetInfo.targetId);
      const window = { session, browser, startPage: targetInfo.url, isGone: false };
      const leave = () => {
        window.isGone = true;
      };
      connection.onClose(leave);
      connection.on('Target.detachedFromTarget', (event) => {
        if (event.sessionId === sessionId) leave();
      });
      welcome(window);
      return;
    }
    const { targetId, openerId, url } = targetInfo;
    const isStray = /^https?:/.test(url);
    // A window that a page opened in spite of its guards; everything else is a tool of the user's.
    if (openerId || isStray) {
      connection.send('Target.closeTarget', { targetId }).catch(() => {});
      if (!openerId && !url.startsWith(INTERFACE_ORIGIN)) void this.passOn(url);
    } else {
      connection.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
      connection.send('Target.detachFromTarget', { sessionId }).catch(() => {});
    }
  }
}
