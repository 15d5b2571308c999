import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../../../base/node/browser-session';
import type { ConsoleMessage, ContentsEvents, EvaluateOptions } from '../contents';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../events';
import type { ShellImage, ShellImages } from '../images';
import { type NetworkError, networkErrorOf } from './network-errors';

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

/** As requests name it: in full, and without the fragment. */
export function documentAddress(url: string): string {
  if (!URL.canParse(url)) return url;
  const address = new URL(url);
  address.hash = '';
  return address.href;
}

const failureText = ({ description, code }: NetworkError) => `${description} (${code})`;

interface Load {
  /** The document that the load brings, once the browser has named it. */
  loaderId?: string;
  /** It only goes to another place in the document that is there. */
  staysInDocument?: boolean;
  /** It brings the document that is there once more, or an error page in its place. */
  reload?: 'asked' | 'under-way' | 'failed';
  settle(error?: Error): void;
}

/** What every page on the debugging pipe does and tells, the application's own and a guest's. */
export abstract class ChromiumContents<Events extends ContentsEvents> extends Emitter<Events> {
  readonly id = ++lastId;
  protected target: ProtocolSession | null = null;
  private address = '';
  /** Else there is an error page, or a page that has just begun. */
  private showsAddress = false;
  private name = '';
  private destroyed = false;
  private readonly loadingFrames = new Set<string>();
  private currentLoad: Load | null = null;
  /** The loader of the current document, and of the last one that finished. */
  private document = '';
  private loadedDocument = '';

  constructor(private readonly images: ShellImages) {
    super();
  }

  protected get common(): Emitter<ContentsEvents> {
    return this as unknown as Emitter<ContentsEvents>;
  }

  /** The session, once there is one. */
  protected abstract attached(): Promise<ProtocolSession>;
  abstract isAlive(): boolean;

  /** What the page has to wait for before it can be sent to this address. */
  protected readyFor(_url: string): Promise<unknown> | undefined {
    return undefined;
  }

  url = () => this.address;
  title = () => this.name;
  isDestroyed = () => this.destroyed;
  isLoading = () => this.loadingFrames.size > 0;
  isLoadingMainFrame = () => this.target !== null && this.loadingFrames.has(this.target.targetId);

  /** Follows a page; the answer ends that. What it showed before our first load goes unsaid. */
  protected watch(session: ProtocolSession, startPage?: string): Unsubscribe {
    // A page's main frame has its target's id.
    const isMain = (frameId: string) => frameId === session.targetId;
    const { common } = this;
    let isBlank = startPage !== undefined;
    let unreachable = '';
    this.target = session;
    this.showsAddress = false;
    this.loadingFrames.clear();
    const subscriptions = [
      session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
        if (isBlank && url === startPage) return;
        // A moment after an error the browser tries by itself, which takes nothing of it back yet.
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
        if (!isMain(frame.id) || (isBlank && frame.url === startPage)) return;
        isBlank = false;
        this.document = frame.loaderId;
        const load = this.currentLoad;
        this.showsAddress = frame.unreachableUrl === undefined;
        if (frame.unreachableUrl) {
          // An error page in place of the document; a load of ours tells its reason itself.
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
        if (!isBlank) common.emit('document-ready');
      }),
      session.on('Page.loadEventFired', () => {
        if (unreachable) void this.explain(session, unreachable);
        unreachable = '';
        if (isBlank) return;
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
        if (!isMain(frameId) || isBlank) return;
        // A document that wants to go elsewhere while it loads never says that it is loaded.
        this.loadedDocument = this.document;
        const load = this.currentLoad;
        // The answer to a reload may be that there is nothing new.
        if (load?.loaderId || load?.reload === 'under-way') load.settle();
      }),
      session.on('Page.frameDetached', ({ frameId }) => this.stopLoading(frameId)),
      session.on('Inspector.targetCrashed', () => this.lose('crashed', 139)),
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

  /** What the browser says about the page as a target. */
  describe({ title }: Pick<Protocol.Target.TargetInfo, 'title'>): void {
    if (title === this.name) return;
    this.name = title;
    this.common.emit('title-changed', title);
  }

  async load(url: string): Promise<void> {
    const session = await this.attached();
    if (this.destroyed) throw new Error(failureText(networkErrorOf('ERR_ABORTED')));
    this.currentLoad?.settle(new Error(failureText(networkErrorOf('ERR_ABORTED'))));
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
    // Whoever waits for `finished` comes later than its first chance to fail.
    finished.catch(() => {});
    const load = this.currentLoad;
    const ready = this.readyFor(url);
    if (ready) await ready;
    // Meanwhile another load may have come, or the page have gone.
    if (this.currentLoad !== load) return finished;
    if (load && url === this.address && url.includes('#') && this.showsAddress) {
      // Sent there, the page would only look for the place in itself.
      load.reload = 'asked';
      await session.send('Page.reload');
      return finished;
    }
    const { errorText, loaderId } = await session.send('Page.navigate', { url });
    if (errorText) {
      const error = networkErrorOf(errorText);
      // The error page comes a moment later; a load that brings nothing leaves all as it is.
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

  /** Nobody tells of frames that went with their process. */
  protected forgetFrames(): void {
    this.loadingFrames.clear();
  }

  /** The page's process has ended. */
  protected lose(reason: string, exitCode: number): void {
    this.forgetFrames();
    this.currentLoad?.settle(new Error(failureText(networkErrorOf('ERR_ABORTED'))));
    this.common.emit('process-gone', { reason, exitCode });
  }

  /** The page is gone for good. */
  protected discard(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.currentLoad?.settle(new Error(failureText(networkErrorOf('ERR_ABORTED'))));
    this.common.emit('destroyed');
  }

  /** Only the error page itself knows why it is there. An empty one is the ground for a password's dialog. */
  private async explain(session: ProtocolSession, url: string): Promise<void> {
    const { document } = this;
    const expression = `document.querySelector('.error-code')?.textContent ??
      (document.body?.childElementCount === 0 ? 'ERR_INVALID_AUTH_CREDENTIALS' : '')`;
    const reason = await this.run<string>(session, { expression }, {}).catch(() => null);
    // The browser tries again by itself, and answers only then: what has come meanwhile tells its own end.
    if (reason === null || this.document !== document) return;
    const isAnswer = reason.startsWith('HTTP ');
    const error = networkErrorOf(isAnswer ? 'ERR_HTTP_RESPONSE_CODE_FAILURE' : reason);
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
