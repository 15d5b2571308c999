import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { BrowserProcess, withoutFeatures } from '../../../../base/node/browser-process';
import { ProtocolError } from '../../../../base/node/browser-protocol';
import { ProtocolSession } from '../../../../base/node/browser-session';
import type { NewWindowRequest } from '../../contents';
import type { Unsubscribe } from '../../events';
import { opensProgram } from '../../guest-frames';
import { removeStaleProfileLock } from '../stale-profile-lock';
import { headerList } from '../window-requests';
import type { GuestSession } from './guest-session';
import { setSocketHeaders } from './socket-headers';

/** What the browser asks a guest about its page. */
export interface GuestPage {
  readonly session: GuestSession;
  ownsFrame(frameId: string): boolean;
  /** Whether the page may open this document; the main process's own loads always may. */
  admitsNavigation(url: string): boolean;
  /** A window that the page wanted, and that never opens. */
  refuseWindow(request: Pick<NewWindowRequest, 'url' | 'hasPostBody'>): void;
  /** A file that the page wanted to save, and that nobody gets. */
  refuseDownload(url: string): void;
  /** Another program that an answer wanted to open an address. */
  refuseProgram(): void;
}

/** All that would leave goes to a port where nobody can listen. */
const WITHOUT_NETWORK = [
  '--proxy-server=http://127.0.0.1:0',
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

/** Where nothing else draws, the processor shows pages some milliseconds sooner this way. */
const GRAPHICS =
  process.platform === 'linux' && !existsSync('/dev/dri') ? ['--use-angle=swiftshader'] : [];

/** How long a refused window may live to tell where it was going: some learn it from a server first. */
const REFUSAL_MS = 10_000;

/** Nobody sees what a refused window asks, and the page that opened it stands still meanwhile. */
function dismissQuestions(target: ProtocolSession): void {
  target.on('Page.javascriptDialogOpening', () => {
    target.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  });
  target.send('Page.enable').catch(() => {});
}

/** One browser without a window of its own: the guests of a partition, or all that keep nothing. */
export class GuestBrowser {
  private readonly pages = new Map<string, GuestPage>();
  private readonly sessions = new Map<GuestSession, string | undefined>();
  /** Windows that pages opened, with the page that did. */
  private readonly refused = new Map<string, string | undefined>();
  /** Ends what each partition's rules are followed with. */
  private readonly followed = new Map<GuestSession, Unsubscribe>();
  private opening: Promise<unknown> = Promise.resolve();
  private userAgent = '';

  private constructor(
    private readonly process: BrowserProcess,
    private readonly profileFolder: string,
  ) {
    const { connection } = process;
    connection.on('Target.attachedToTarget', (event) => {
      // Sessions that we ask for ourselves wait for nobody.
      if (event.waitingForDebugger) void this.judgeTarget(event);
    });
    connection.on('Browser.downloadWillBegin', ({ frameId, url }) =>
      this.pageOf(frameId)?.refuseDownload(url),
    );
    connection.onClose(() => {
      for (const stopFollowing of this.followed.values()) stopFollowing();
    });
    connection.on('Fetch.requestPaused', (event) => {
      this.route(event).catch((error) => {
        // The page may have given the request up meanwhile.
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
        // Among the system's caches it would outlast the profile.
        `--disk-cache-dir=${profileFolder}`,
        // It would drop the second of two loads of one address, which has taken the first one's place.
        withoutFeatures('IgnoreDuplicateNavs'),
        '--enable-unsafe-extension-debugging',
        // A page that comes back from there tells nothing of itself.
        '--disable-back-forward-cache',
        ...GRAPHICS,
        ...(hasNetwork ? [] : WITHOUT_NETWORK),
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
    // Sites turn browsers away that say they have no window; this one's page is seen and used.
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

  /** Pages come and go one at a time, so that two of one partition find the same storage. */
  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const changed = this.opening.then(change);
    this.opening = changed.catch(() => {});
    return changed;
  }

  closePage({ targetId }: ProtocolSession): void {
    const session = this.pages.get(targetId)?.session;
    this.pages.delete(targetId);
    this.connection.send('Target.closeTarget', { targetId }).catch(() => {});
    if (session) this.inTurn(() => this.forget(session)).catch(() => {});
  }

  /** With the last page of a partition that keeps nothing goes all that it has gathered. */
  private async forget(session: GuestSession): Promise<void> {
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
      // Tabs of one window would be drawn one at a time.
      newWindow: true,
      // The browser draws into this window too, which nobody sees: a small one costs little.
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
    const headers = await session.socketHeaders();
    // Partitions that keep nothing share this browser, whose rules hold for all its pages.
    if (headers.length === 0 || !session.isPersistent) return;
    await setSocketHeaders(this.connection, join(this.profileFolder, 'socket-headers'), headers);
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

  /** Whatever we did not open ourselves has to go. Nothing of it runs before: whoever opened it waits. */
  private async judgeTarget({
    sessionId,
    targetInfo: { targetId, openerId },
  }: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { connection } = this;
    const target = new ProtocolSession(connection, sessionId, targetId);
    if (!openerId) await this.opening;
    const isOurs = this.pages.has(targetId);
    if (!isOurs) {
      this.refused.set(targetId, openerId);
      setTimeout(() => this.closeRefused(targetId), REFUSAL_MS).unref();
      dismissQuestions(target);
    }
    target.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    if (isOurs) connection.send('Target.detachFromTarget', { sessionId }).catch(() => {});
  }

  private closeRefused(targetId: string): void {
    if (!this.refused.delete(targetId)) return;
    this.connection.send('Target.closeTarget', { targetId }).catch(() => {});
  }

  private pageOf = (frameId: string): GuestPage | undefined =>
    this.pages.get(frameId) ?? [...this.pages.values()].find((each) => each.ownsFrame(frameId));

  private async judgeAnswer({
    requestId,
    frameId,
    responseHeaders = [],
  }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const isPlace = ({ name }: Protocol.Fetch.HeaderEntry) => name.toLowerCase() === 'location';
    const place = responseHeaders.find(isPlace)?.value ?? '';
    if (URL.canParse(place) && opensProgram(place)) {
      this.pageOf(frameId)?.refuseProgram();
      return this.refuse(requestId, 'Aborted');
    }
    await this.connection.send('Fetch.continueRequest', { requestId });
  }

  private async route(event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    if (event.responseStatusCode || event.responseErrorReason) return this.judgeAnswer(event);
    const { requestId, request, resourceType, frameId } = event;
    const { connection } = this;
    const isDocument = resourceType === 'Document';
    if (isDocument) await this.opening;
    const { url } = request;
    if (isDocument && this.refused.has(frameId)) {
      const opener = this.pages.get(this.refused.get(frameId) ?? '');
      opener?.refuseWindow({ url, hasPostBody: request.method === 'POST' });
      await this.refuse(requestId, 'Aborted');
      this.closeRefused(frameId);
      return;
    }

    const page = this.pages.get(frameId);
    if (isDocument && page) {
      if (!page.admitsNavigation(url)) return this.refuse(requestId, 'Aborted');
      await this.permit(page.session, new URL(url).origin);
    }
    // Workers belong to no frame: they pass only what every session here lets through.
    const owner = this.pageOf(frameId);
    const sessions = owner ? [owner.session] : [...this.sessions.keys()];
    if (!sessions.every((session) => session.admitsRequest(url))) {
      return this.refuse(requestId, 'BlockedByClient');
    }

    for (const session of sessions) {
      const answer = await session.answerScheme(url);
      if (!answer) continue;
      await connection.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: answer.status,
        responseHeaders: headerList(answer.headers),
        body: Buffer.from(answer.body).toString('base64'),
      });
      return;
    }
    const headers = await sessions[0]?.headersFor(request);
    await connection.send('Fetch.continueRequest', {
      requestId,
      interceptResponse: isDocument,
      ...(headers && { headers: headerList(headers) }),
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
