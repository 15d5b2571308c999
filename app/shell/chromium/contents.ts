import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../../../base/node/browser-session';
import type { ConsoleMessage, ContentsEvents, EvaluateOptions } from '../contents';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../events';
import type { ShellImage, ShellImageDecoder } from '../images';
import { type NetworkError, parseNetworkError } from './network-errors';

let lastId = 0;

const LEVELS: Record<string, ConsoleMessage['level']> = {
  debug: 0,
  verbose: 0,
  warning: 2,
  error: 3,
  assert: 3,
};

const textOf = (value: Protocol.Runtime.RemoteObject) =>
  typeof value.value === 'string' ? value.value : (value.description ?? String(value.value));

/** Returns a document's URL as it appears in requests: normalized, and without the fragment. */
export function removeFragment(url: string): string {
  if (!URL.canParse(url)) return url;
  const address = new URL(url);
  address.hash = '';
  return address.href;
}

const failureText = ({ description, code }: NetworkError) => `${description} (${code})`;

interface Load {
  /** The id of the document that is being loaded, once the browser has assigned it. */
  loaderId?: string;
  /** Whether the load only scrolls to another position in the current document. */
  staysInDocument?: boolean;
  /** The progress of a reload. Undefined for all other loads. `failed` means that the browser shows an error page. */
  reload?: 'asked' | 'under-way' | 'failed';
  settle(error?: Error): void;
}

/**
 * The common base of the application's own pages and of guest pages. Controls a page through the browser's debugging
 * pipe, and emits its events.
 */
export abstract class ChromiumContents<Events extends ContentsEvents> extends Emitter<Events> {
  readonly id = ++lastId;
  protected target: ProtocolSession | null = null;
  private address = '';
  /** Whether the page shows the document at `address`, and not an error page or a start page. */
  private showsAddress = false;
  private name = '';
  private destroyed = false;
  private readonly loadingFrames = new Set<string>();
  private currentLoad: Load | null = null;
  /**
   * The ID of the current document, which may still be loading. `loadedDocument` is the last one that finished loading.
   */
  private document = '';
  private loadedDocument = '';

  constructor(private readonly images: ShellImageDecoder) {
    super();
  }

  protected get common(): Emitter<ContentsEvents> {
    return this as unknown as Emitter<ContentsEvents>;
  }

  /** Returns the page's debugging session as soon as there is one. */
  protected abstract attached(): Promise<ProtocolSession>;
  abstract isAlive(): boolean;

  /** Returns a promise that has to settle before this address is loaded, or undefined to load it immediately. */
  protected waitBeforeLoad(_url: string): Promise<unknown> | undefined {
    return undefined;
  }

  url = () => this.address;
  title = () => this.name;
  isDestroyed = () => this.destroyed;
  isLoading = () => this.loadingFrames.size > 0;
  isLoadingMainFrame = () => this.target !== null && this.loadingFrames.has(this.target.targetId);

  /**
   * Emits the events of a page until the returned function is called. Ignores the loading of `startPage`, the empty
   * page that a new window shows first.
   */
  protected watch(session: ProtocolSession, startPage?: string): Unsubscribe {
    const isMain = (frameId: string) => frameId === session.targetId;
    const { common } = this;
    let isOnStartPage = startPage !== undefined;
    let unreachable = '';
    this.target = session;
    this.showsAddress = false;
    this.loadingFrames.clear();
    const subscriptions = [
      session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
        if (isOnStartPage && url === startPage) return;
        const load = this.currentLoad;
        if (isMain(frameId) && load?.reload === 'asked') load.reload = 'under-way';
        common.emit('navigation-started', {
          url,
          isMainFrame: isMain(frameId),
          isSameDocument:
            navigationType === 'sameDocument' || navigationType === 'historySameDocument',
        });
      }),
      session.on('Page.frameNavigated', ({ frame }) => {
        if (!isMain(frame.id) || (isOnStartPage && frame.url === startPage)) return;
        isOnStartPage = false;
        this.document = frame.loaderId;
        const load = this.currentLoad;
        this.showsAddress = frame.unreachableUrl === undefined;
        if (frame.unreachableUrl) {
          if (!load || load.reload) unreachable = frame.unreachableUrl;
          if (load?.reload) load.reload = 'failed';
          return;
        }
        unreachable = '';
        if (load?.reload) load.loaderId = frame.loaderId;
        this.address = frame.url + (frame.urlFragment ?? '');
        common.emit('navigated', { url: this.address, isSameDocument: false });
      }),
      session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
        if (!isMain(frameId)) return;
        this.address = url;
        common.emit('navigated', { url, isSameDocument: true });
        if (this.currentLoad?.staysInDocument) this.currentLoad.settle();
      }),
      session.on('Page.domContentEventFired', () => {
        if (!isOnStartPage) common.emit('document-ready');
      }),
      session.on('Page.loadEventFired', () => {
        if (unreachable) void this.reportErrorPage(session, unreachable);
        unreachable = '';
        if (isOnStartPage) return;
        this.loadedDocument = this.document;
        common.emit('load-finished');
        if (this.currentLoad?.loaderId === this.document) this.currentLoad?.settle();
      }),
      session.on('Page.frameStartedLoading', ({ frameId }) => {
        const wasLoading = this.isLoading();
        this.loadingFrames.add(frameId);
        if (!wasLoading) common.emit('loading-started');
      }),
      session.on('Page.frameStoppedLoading', ({ frameId }) => {
        this.stopLoading(frameId);
        if (!isMain(frameId) || isOnStartPage) return;
        this.loadedDocument = this.document;
        const load = this.currentLoad;
        if (load?.loaderId || load?.reload === 'under-way') load.settle();
      }),
      session.on('Page.frameDetached', ({ frameId }) => this.stopLoading(frameId)),
      session.on('Inspector.targetCrashed', () => this.handleProcessEnd('crashed', 139)),
      session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
        const [frame] = stackTrace?.callFrames ?? [];
        this.report(LEVELS[type] ?? 1, args.map(textOf).join(' '), frame?.lineNumber, frame?.url);
      }),
      session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, ...at } }) =>
        this.report(3, `${text} ${exception?.description ?? ''}`.trim(), at.lineNumber, at.url),
      ),
      session.on('Log.entryAdded', ({ entry }) =>
        this.report(LEVELS[entry.level] ?? 1, entry.text, entry.lineNumber, entry.url),
      ),
    ];
    for (const command of [
      'Page.enable',
      'Runtime.enable',
      'Inspector.enable',
      'Log.enable',
    ] as const) {
      session.send(command).catch(() => {});
    }
    return () => {
      for (const end of subscriptions) end();
      if (this.target === session) this.target = null;
    };
  }

  /** Updates the page's title from the browser's description of the page. */
  describe({ title }: Pick<Protocol.Target.TargetInfo, 'title'>): void {
    if (title === this.name) return;
    this.name = title;
    this.common.emit('title-changed', title);
  }

  async load(url: string): Promise<void> {
    const session = await this.attached();
    if (this.destroyed) throw new Error(failureText(parseNetworkError('ERR_ABORTED')));
    this.currentLoad?.settle(new Error(failureText(parseNetworkError('ERR_ABORTED'))));
    const finished = new Promise<void>((resolve, reject) => {
      const load: Load = {
        settle: (error) => {
          if (this.currentLoad === load) this.currentLoad = null;
          if (error) reject(error);
          else resolve();
        },
      };
      this.currentLoad = load;
    });
    // Avoids an unhandled rejection if the load fails before the caller waits for `finished`.
    finished.catch(() => {});
    const load = this.currentLoad;
    const ready = this.waitBeforeLoad(url);
    if (ready) await ready;
    // Stops here if another load has started in the meantime, or the page has been closed.
    if (this.currentLoad !== load) return finished;
    if (load && url === this.address && url.includes('#') && this.showsAddress) {
      load.reload = 'asked';
      // For a URL with a fragment, `Page.navigate` would only scroll instead of reloading the page.
      await session.send('Page.reload');
      return finished;
    }
    const { errorText, loaderId } = await session.send('Page.navigate', { url });
    if (errorText) {
      const error = parseNetworkError(errorText);
      if (error.description !== 'ERR_ABORTED') this.showsAddress = false;
      this.fail(url, error);
      load?.settle(new Error(failureText(error)));
    } else if (loaderId === this.loadedDocument || (!loaderId && this.address === url)) {
      load?.settle();
    } else if (!loaderId && load) {
      load.staysInDocument = true;
    } else if (load) {
      load.loaderId = loaderId;
    }
    return finished;
  }

  reload(): void {
    this.target?.send('Page.reload').catch(() => {});
  }

  async evaluate<Result>(script: string, options: EvaluateOptions = {}): Promise<Result> {
    return this.run(await this.attached(), { expression: script }, options);
  }

  protected async run<Result>(
    session: ProtocolSession,
    script: Pick<Protocol.Runtime.EvaluateRequest, 'expression' | 'contextId'>,
    { userGesture = false }: EvaluateOptions,
  ): Promise<Result> {
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      ...script,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      const [line = ''] = (exceptionDetails.exception?.description ?? '').split('\n');
      throw new Error(line.replace(/^\w*Error: /, '') || exceptionDetails.text);
    }
    return result.value as Result;
  }

  async capture(): Promise<ShellImage> {
    const session = await this.attached();
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
    return this.images.decode(Buffer.from(data, 'base64'));
  }

  openDeveloperTools(): void {
    this.attached()
      .then((session) =>
        session.connection.send('Target.openDevTools', { targetId: session.targetId }),
      )
      .then(() => this.common.emit('developer-tools-opened'))
      .catch((error) => console.error('[shell] The developer tools did not open:', error));
  }

  protected forgetFrames(): void {
    this.loadingFrames.clear();
  }

  /** Handles the end of the page's process. */
  protected handleProcessEnd(reason: string, exitCode: number): void {
    this.forgetFrames();
    this.currentLoad?.settle(new Error(failureText(parseNetworkError('ERR_ABORTED'))));
    this.common.emit('process-gone', { reason, exitCode });
  }

  /** Marks the page as destroyed, and cancels its current load. */
  protected discard(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.currentLoad?.settle(new Error(failureText(parseNetworkError('ERR_ABORTED'))));
    this.common.emit('destroyed');
  }

  private async reportErrorPage(session: ProtocolSession, url: string): Promise<void> {
    const { document } = this;
    const expression = `document.querySelector('.error-code')?.textContent ??
      (document.body?.childElementCount === 0 ? 'ERR_INVALID_AUTH_CREDENTIALS' : '')`;
    const reason = await this.run<string>(session, { expression }, {}).catch(() => null);
    if (reason === null || this.document !== document) return;
    const isAnswer = reason.startsWith('HTTP ');
    const error = parseNetworkError(isAnswer ? 'ERR_HTTP_RESPONSE_CODE_FAILURE' : reason);
    this.fail(url, error);
    if (this.currentLoad?.reload) this.currentLoad.settle(new Error(failureText(error)));
  }

  private fail(url: string, error: NetworkError): void {
    this.common.emit('load-failed', { ...error, url, isMainFrame: true });
  }

  private stopLoading(frameId: string): void {
    if (this.loadingFrames.delete(frameId) && !this.isLoading())
      this.common.emit('loading-stopped');
  }

  private report(level: ConsoleMessage['level'], text: string, line = 0, source = ''): void {
    this.common.emit('console-message', { level, text, line, source });
  }
}
