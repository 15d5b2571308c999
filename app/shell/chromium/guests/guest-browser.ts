import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import {
  BrowserProcess,
  createBrowserSwitchToDisableFeatures,
} from '../../../../base/node/browser-process';
import { ProtocolError } from '../../../../base/node/browser-protocol';
import { ProtocolSession } from '../../../../base/node/browser-session';
import type { NewWindowRequest } from '../../contents';
import type { Unsubscribe } from '../../events';
import { opensExternalProgram } from '../../guest-messages';
import { removeStaleProfileLock } from '../stale-profile-lock';
import { toHeaderEntries } from '../window-requests';
import type { GuestSession } from './guest-session';
import { installWebSocketHeaderExtension } from './web-socket-headers';

/** The methods of a guest page that `GuestBrowser` calls. */
export interface GuestPage {
  readonly session: GuestSession;
  ownsFrame(frameId: string): boolean;
  /** Returns whether the page may navigate to this address. The main process itself may load any address. */
  allowsNavigation(url: string): boolean;
  /** Called when the page has tried to open a window, which is always refused. */
  reportRefusedWindow(request: Pick<NewWindowRequest, 'url' | 'hasPostBody'>): void;
  /** Called when the page has tried to download a file, which is always refused. */
  reportRefusedDownload(url: string): void;
  /** Called when a redirect would have opened another program, which is always refused. */
  reportRefusedProgram(): void;
}

/**
 * Command-line switches that disable network access. They send all requests to a proxy on port 0, where no server can
 * listen.
 */
const OFFLINE_SWITCHES = [
  '--proxy-server=http://127.0.0.1:0',
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

/**
 * Uses a software renderer on Linux computers without a graphics card. This displays pages a few milliseconds sooner.
 */
const GRAPHICS_SWITCHES =
  process.platform === 'linux' && !existsSync('/dev/dri') ? ['--use-angle=swiftshader'] : [];

const REFUSED_WINDOW_TIMEOUT_MS = 10_000;

/**
 * Dismisses the dialogs of an invisible window. The user can't see them, and they would block the page that opened the
 * window.
 */
function dismissDialogs(target: ProtocolSession): void {
  target.on('Page.javascriptDialogOpening', () => {
    target.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  });
  target.send('Page.enable').catch(() => {});
}

/**
 * A browser without visible windows, which runs guest pages. Each partition with storage has its own browser, and all
 * partitions without storage share one.
 */
export class GuestBrowser {
  private readonly pages = new Map<string, GuestPage>();
  private readonly sessions = new Map<GuestSession, string | undefined>();
  private readonly refusedWindows = new Map<string, string | undefined>();
  private readonly followed = new Map<GuestSession, Unsubscribe>();
  private opening: Promise<unknown> = Promise.resolve();
  private userAgent = '';

  private constructor(
    private readonly process: BrowserProcess,
    private readonly profileFolder: string,
  ) {
    const { connection } = process;
    connection.on('Target.attachedToTarget', (event) => {
      if (event.waitingForDebugger) void this.handleNewTarget(event);
    });
    connection.on('Browser.downloadWillBegin', ({ frameId, url }) =>
      this.pageOf(frameId)?.reportRefusedDownload(url),
    );
    connection.onClose(() => {
      for (const stopFollowing of this.followed.values()) stopFollowing();
    });
    connection.on('Fetch.requestPaused', (event) => {
      this.route(event).catch((error) => {
        // Ignores the error if the page has canceled the request in the meantime.
        if (error instanceof ProtocolError) return;
        console.error('[shell] A request of a guest failed:', error);
        this.refuse(event.requestId, 'Failed').catch(() => {});
      });
    });
  }

  static async start(
    executable: string,
    profileFolder: string,
    hasNetwork: boolean,
  ): Promise<GuestBrowser> {
    await removeStaleProfileLock(profileFolder);
    const process = BrowserProcess.launch({
      executable,
      profileFolder,
      arguments: [
        '--headless',
        '--no-startup-window',
        // Keeps the cache in the profile, so that both are deleted together.
        `--disk-cache-dir=${profileFolder}`,
        // If an address is loaded twice in a row, the browser would cancel the first load and ignore the second. Turns
        // that feature off.
        createBrowserSwitchToDisableFeatures('IgnoreDuplicateNavs'),
        '--enable-unsafe-extension-debugging',
        // Disables the back/forward cache, because the main process receives no events from pages that are restored
        // from it.
        '--disable-back-forward-cache',
        ...GRAPHICS_SWITCHES,
        ...(hasNetwork ? [] : OFFLINE_SWITCHES),
      ],
    });
    const browser = new GuestBrowser(process, profileFolder);
    const { connection } = process;
    const [{ userAgent }] = await Promise.all([
      connection.send('Browser.getVersion'),
      connection.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ]);
    // Hides that the browser has no window, because some websites refuse such browsers.
    browser.userAgent = userAgent.replace('Headless', '');
    return browser;
  }

  get connection() {
    return this.process.connection;
  }

  ended = () => this.process.ended();
  close = () => this.process.close();
  kill = () => this.process.kill();

  openPage(page: GuestPage): Promise<ProtocolSession> {
    return this.inTurn(() => this.createTarget(page));
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const changed = this.opening.then(change);
    this.opening = changed.catch(() => {});
    return changed;
  }

  closePage({ targetId }: ProtocolSession): void {
    const session = this.pages.get(targetId)?.session;
    this.pages.delete(targetId);
    this.connection.send('Target.closeTarget', { targetId }).catch(() => {});
    if (session) this.inTurn(() => this.deleteUnusedStorage(session)).catch(() => {});
  }

  /**
   * Deletes the cookies and other data of a session after its last page has closed, unless the session is persistent.
   */
  private async deleteUnusedStorage(session: GuestSession): Promise<void> {
    const browserContextId = this.sessions.get(session);
    const isUsed = [...this.pages.values()].some((page) => page.session === session);
    if (!browserContextId || isUsed) return;
    this.sessions.delete(session);
    this.followed.get(session)?.();
    this.followed.delete(session);
    await this.connection.send('Target.disposeBrowserContext', { browserContextId });
  }

  private async createTarget(page: GuestPage): Promise<ProtocolSession> {
    const { connection } = this;
    const { session } = page;
    if (!this.sessions.has(session)) await this.prepare(session);
    const { targetId } = await connection.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId: this.sessions.get(session),
      // Opens a window for each page, because the browser would draw only one of several tabs in the same window.
      newWindow: true,
      width: 100,
      height: 100,
    });
    const { sessionId } = await connection.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    this.pages.set(targetId, page);
    const target = new ProtocolSession(connection, sessionId, targetId);
    target.send('Emulation.setUserAgentOverride', { userAgent: this.userAgent }).catch(() => {});
    return target;
  }

  private async prepare(session: GuestSession): Promise<void> {
    const { connection } = this;
    const browserContextId = session.isPersistent
      ? undefined
      : (await connection.send('Target.createBrowserContext')).browserContextId;
    this.sessions.set(session, browserContextId);
    const stopFollowing = session.onChange(() => {
      this.intercept().catch(() => {});
      this.prepareSockets(session).catch(() => {});
    });
    this.followed.set(session, stopFollowing);
    await Promise.all([
      this.intercept(),
      this.prepareSockets(session),
      connection.send('Browser.grantPermissions', { permissions: [], browserContextId }),
      connection.send('Browser.setDownloadBehavior', {
        behavior: 'deny',
        browserContextId,
        eventsEnabled: true,
      }),
    ]);
  }

  private async prepareSockets(session: GuestSession): Promise<void> {
    const headers = await session.getWebSocketHeaders();
    // Sets headers only for partitions with storage. Partitions without storage share one browser, so headers for one
    // of these partitions would also apply to the pages of the others.
    if (headers.length === 0 || !session.isPersistent) return;
    await installWebSocketHeaderExtension(
      this.connection,
      join(this.profileFolder, 'socket-headers'),
      headers,
    );
  }

  private async intercept(): Promise<void> {
    const patterns = new Set([...this.sessions.keys()].flatMap((session) => session.patterns));
    await this.connection.send('Fetch.enable', {
      patterns: [
        { urlPattern: '*', resourceType: 'Document' },
        ...[...patterns].map((urlPattern) => ({ urlPattern })),
      ],
    });
  }

  private async handleNewTarget({
    sessionId,
    targetInfo: { targetId, openerId },
  }: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { connection } = this;
    const target = new ProtocolSession(connection, sessionId, targetId);
    if (!openerId) await this.opening;
    const isOurs = this.pages.has(targetId);
    if (!isOurs) {
      this.refusedWindows.set(targetId, openerId);
      setTimeout(() => this.closeRefusedWindow(targetId), REFUSED_WINDOW_TIMEOUT_MS).unref();
      dismissDialogs(target);
    }
    target.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    if (isOurs) connection.send('Target.detachFromTarget', { sessionId }).catch(() => {});
  }

  private closeRefusedWindow(targetId: string): void {
    if (!this.refusedWindows.delete(targetId)) return;
    this.connection.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  private pageOf = (frameId: string): GuestPage | undefined =>
    this.pages.get(frameId) ?? [...this.pages.values()].find((each) => each.ownsFrame(frameId));

  private async handleResponse({
    requestId,
    frameId,
    responseHeaders = [],
  }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const isLocation = ({ name }: Protocol.Fetch.HeaderEntry) => name.toLowerCase() === 'location';
    const location = responseHeaders.find(isLocation)?.value ?? '';
    if (URL.canParse(location) && opensExternalProgram(location)) {
      this.pageOf(frameId)?.reportRefusedProgram();
      return this.refuse(requestId, 'Aborted');
    }
    await this.connection.send('Fetch.continueRequest', { requestId });
  }

  private async route(event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (event.responseStatusCode || event.responseErrorReason) return this.handleResponse(event);
    const { requestId, request, resourceType, frameId } = event;
    const { connection } = this;
    const isDocument = resourceType === 'Document';
    if (isDocument) await this.opening;
    const { url } = request;
    if (isDocument && this.refusedWindows.has(frameId)) {
      const opener = this.pages.get(this.refusedWindows.get(frameId) ?? '');
      opener?.reportRefusedWindow({ url, hasPostBody: request.method === 'POST' });
      await this.refuse(requestId, 'Aborted');
      this.closeRefusedWindow(frameId);
      return;
    }

    const page = this.pages.get(frameId);
    if (isDocument && page) {
      if (!page.allowsNavigation(url)) return this.refuse(requestId, 'Aborted');
      await this.permit(page.session, new URL(url).origin);
    }
    const owner = this.pageOf(frameId);
    const sessions = owner ? [owner.session] : [...this.sessions.keys()];
    if (!sessions.every((session) => session.allowsRequest(url))) {
      return this.refuse(requestId, 'BlockedByClient');
    }

    for (const session of sessions) {
      const response = await session.respondToSchemeRequest(url);
      if (!response) continue;
      await connection.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: response.status,
        responseHeaders: toHeaderEntries(response.headers),
        body: Buffer.from(response.body).toString('base64'),
      });
      return;
    }
    const headers = await sessions[0]?.headersFor(request);
    await connection.send('Fetch.continueRequest', {
      requestId,
      interceptResponse: isDocument,
      ...(headers && { headers: toHeaderEntries(headers) }),
    });
  }

  private async refuse(
    requestId: string,
    errorReason: Protocol.Network.ErrorReason,
  ): Promise<void> {
    await this.connection.send('Fetch.failRequest', { requestId, errorReason });
  }

  private async permit(session: GuestSession, origin: string): Promise<void> {
    const permissions = session.permissionsFor(origin);
    if (permissions.length === 0) return;
    await this.connection.send('Browser.grantPermissions', {
      permissions,
      origin,
      browserContextId: this.sessions.get(session),
    });
  }
}
