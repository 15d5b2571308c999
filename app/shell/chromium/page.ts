import type { ProtocolSession } from '../../../base/node/browser-session';
import type { EventChannel } from '../../shared/channels/channel';
import type { ChannelTable } from '../channel-table';
import type {
  GuestContents,
  GuestRequest,
  NewWindowRequest,
  PageContents,
  PageEvents,
} from '../contents';
import type { Unsubscribe } from '../events';
import { MODIFIERS } from '../guest-frames';
import type { ShellImages } from '../images';
import type { PageKey, PageNotice } from '../page-frames';
import type { PageRoad } from './byte-road';
import { ChannelLink } from './channel-link';
import { ChromiumContents, documentAddress } from './contents';
import { DocumentLink } from './document-link';
import { tellPaths } from './dropped-files';
import { type FrameKey, followFrameKeys } from './frame-keys';
import type { HostPage, PageStream } from './guest-service';
import { watchResponsiveness } from './responsiveness';
import { governRequests, type WindowRequestsOptions } from './window-requests';

/** The page's way to the main process; the first script takes it out of the page's reach. */
const BINDING = '__applicationShell';

export interface PageOptions
  extends Pick<WindowRequestsOptions, 'interfaceServer' | 'windowSession'> {
  images: ShellImages;
  channels: ChannelTable;
  road: PageRoad;
  /** Run before those of every document, in this order. */
  scripts: Promise<string[]>;
  /** The window's picture, as a data address. */
  icon: Promise<string | null>;
  /** Opens a window for the page, or answers the one that it is in. */
  host: () => Promise<ProtocolSession>;
  onNotice: (notice: PageNotice) => void;
}

/** One function around all scripts: what they share is out of the document's reach. */
const wrapScripts = (scripts: string[], road: string, icon: string | null) => `(() => {
  const send = globalThis.${BINDING};
  delete globalThis.${BINDING};
  // Embedded frames get nothing.
  if (!send || window !== window.top) return;
  let shellEndpoint;
  const shellLink = {
    send,
    road: ${JSON.stringify(road)},
    icon: ${JSON.stringify(icon)},
    provide(endpoint) { shellEndpoint = endpoint; },
  };
${scripts.map((script) => `try {\n${script}\n} catch (error) { console.error(error); }`).join('\n')}
})();`;

/** The page of one application window. It outlives the browser: a load brings its window back. */
export class ChromiumPage extends ChromiumContents<PageEvents> implements PageContents, HostPage {
  readonly kind = 'page';
  readonly contents = this;
  /** What runs before the scripts of every document. */
  readonly script: Promise<string>;
  private readonly link: ChannelLink;
  private readonly documentLink: DocumentLink;
  /** The global context of the document itself. */
  private context: number | null = null;
  /** Navigations that the main process began; the guards have no say in them. */
  private readonly expected = new Set<string>();
  /** The document wants to go elsewhere, and its request has not been made yet. */
  private isNavigating = false;
  /** The window's browser has our scripts, and runs them in every document that comes from then on. */
  private scripted: Promise<unknown> = Promise.resolve();
  private readonly guests = new Set<number>();
  private newWindowHandler: (request: NewWindowRequest) => void = () => {};

  constructor(private readonly options: PageOptions) {
    super(options.images);
    this.script = Promise.all([options.scripts, options.road.address(), options.icon]).then(
      (parts) => wrapScripts(...parts),
    );
    this.script.catch(() => {});
    this.link = new ChannelLink({
      channels: options.channels,
      road: options.road,
      sender: () => ({ contents: this, url: this.url() }),
      deliver: (text) => this.documentLink.deliver(text),
      onNotice: (notice) => this.hear(notice),
    });
    this.documentLink = new DocumentLink(options.road, (text) => this.link.receive(text));
    options.road.judgeKey = (key) => this.judgeKey(key);
  }

  protected attached = () => this.options.host();
  isAlive = () => !this.isDestroyed() && this.documentLink.isOpen;

  onNewWindow(handler: (request: NewWindowRequest) => void): void {
    this.newWindowHandler = handler;
  }

  askForWindow(url: string): void {
    this.newWindowHandler({ url, disposition: 'foreground-tab', hasPostBody: false });
  }

  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    return this.isAlive() && this.link.send(channel, ...args);
  }

  override async load(url: string): Promise<void> {
    const document = documentAddress(url);
    this.expected.add(document);
    try {
      await super.load(url);
      // There is no way back to what the window showed before: its start page, for one.
      await this.target?.send('Page.resetNavigationHistory').catch(() => {});
    } finally {
      this.expected.delete(document);
    }
  }

  /** No request brings such a document, so it cannot be held on its way. */
  protected override readyFor(url: string): Promise<unknown> | undefined {
    return /^https?:/i.test(url) ? undefined : this.scripted;
  }

  override reload(): void {
    const url = documentAddress(this.url());
    this.expected.add(url);
    const stopWaiting = this.on('navigated', () => {
      stopWaiting();
      this.expected.delete(url);
    });
    super.reload();
  }

  /** The document goes because the next one comes, and not because its window closes. */
  isChangingDocument = () => this.expected.size > 0 || this.isNavigating;

  /** Whether this is the page itself, or a guest in its document. */
  holds = (contentsId: number) => contentsId === this.id || this.guests.has(contentsId);

  refusesGuest(request: GuestRequest): boolean {
    return this.isHeldBack('guest-requested', request);
  }

  announceGuest(guest: GuestContents): void {
    this.guests.add(guest.id);
    guest.on('destroyed', () => this.guests.delete(guest.id));
    this.emit('guest-attached', guest);
  }

  serveStream(name: string, accept: (stream: PageStream) => void): Unsubscribe {
    return this.options.road.serveStream(name, accept);
  }

  /**
   * Takes over a window's page before it shows its start page. From now on its requests are ours, and it
   * may be sent elsewhere. The browser takes the scripts later, when a first document has begun:
   * meanwhile the next one is asked for, and held until they are there.
   */
  adopt(session: ProtocolSession, startPage: string, source: string): Unsubscribe {
    const stopWatching = this.watch(session, startPage);
    const scripted = Promise.all([
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source,
        includeCommandLineAPI: true,
      }),
    ]);
    followFrameKeys(
      session,
      (key) => void this.takeFrameKey(key),
      (url) => this.askForWindow(url),
      () => void this.tellFrame(`new Event('save')`),
    );
    scripted.catch(() => {});
    this.scripted = scripted;
    const releaseRequests = governRequests(session, {
      ...this.options,
      whenScripted: scripted,
      isNavigationHeldBack: (url) => {
        this.isNavigating = false;
        if (url === startPage || this.expected.has(url)) return false;
        return this.isHeldBack('will-navigate', url);
      },
    });
    const subscriptions = [
      session.on('Runtime.executionContextCreated', ({ context }) => {
        const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
        if (isDefault && frameId === session.targetId) this.begin(context.id);
      }),
      session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
        if (executionContextId === this.context) this.begin(null);
      }),
      session.on('Runtime.executionContextsCleared', () => this.begin(null)),
      session.on('Runtime.inspectRequested', ({ object, executionContextId }) => {
        if (executionContextId !== this.context || !object.objectId) return;
        if (object.type === 'function') this.documentLink.open(session, object.objectId);
        else tellPaths(session, object.objectId).catch(() => {});
      }),
      session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name !== BINDING) return;
        if (executionContextId === this.context) this.documentLink.hear(payload);
        else this.options.channels.complain('Refused a call from an embedded frame.');
      }),
      session.on('Page.domContentEventFired', () => {
        // With a user gesture: without any, the browser would let the window close unasked.
        this.evaluate<string>('document.title', { userGesture: true })
          .then((title) => this.describe({ title }))
          .catch(() => {});
      }),
      session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
        if (frameId !== session.targetId || disposition !== 'currentTab') return;
        this.isNavigating = true;
        setTimeout(() => {
          this.isNavigating = false;
        }, 1000).unref();
      }),
      session.on('Page.windowOpen', ({ url }) => this.askForWindow(url)),
      watchResponsiveness(session, () => this.emit('unresponsive')),
      releaseRequests,
      stopWatching,
    ];
    return () => {
      for (const end of subscriptions) end();
      this.begin(null);
    };
  }

  /** The browser ended under the page. */
  override lose(reason: string, exitCode: number): void {
    this.begin(null);
    super.lose(reason, exitCode);
  }

  override discard(): void {
    this.begin(null);
    super.discard();
  }

  private begin(context: number | null): void {
    this.context = context;
    this.documentLink.close();
    if (context === null) this.options.road.reset();
  }

  private judgeKey(key: PageKey): boolean {
    return this.isHeldBack('key-input', { type: 'keyDown', ...key });
  }

  /** The document hears it as if it had been pressed beside the frame. */
  private async takeFrameKey(key: FrameKey): Promise<void> {
    if (this.judgeKey(key)) return;
    const { control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey, ...press } = key;
    const modifiers = { ctrlKey, shiftKey, altKey, metaKey };
    const options = JSON.stringify({ ...press, ...modifiers, bubbles: true, cancelable: true });
    await this.tellFrame(`new KeyboardEvent('keydown', ${options})`);
  }

  /** The element of the frame in which the user has just done something. */
  private async tellFrame(event: string): Promise<void> {
    await this.evaluate(`void document.activeElement.dispatchEvent(${event})`).catch(() => {});
  }

  /** As the keys do it: the page gets all that the clipboard holds. */
  private async paste(): Promise<void> {
    const modifiers = process.platform === 'darwin' ? MODIFIERS.meta : MODIFIERS.control;
    const key = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers };
    await this.target?.send('Input.dispatchKeyEvent', {
      ...key,
      type: 'rawKeyDown',
      commands: ['paste'],
    });
    await this.target?.send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' });
  }

  private hear(notice: PageNotice): void {
    if (notice.name === 'key') {
      this.judgeKey(notice.key);
    } else if (notice.name === 'new-window') {
      const { url, disposition } = notice;
      this.newWindowHandler({ url, disposition, hasPostBody: false });
    } else if (notice.name === 'navigation') {
      if (!this.isHeldBack('will-navigate', notice.url)) this.load(notice.url).catch(() => {});
    } else if (notice.name === 'paste') {
      this.paste().catch(() => {});
    } else if (notice.name === 'refused') {
      this.options.channels.complain(`Refused a message: ${notice.reason}`);
    } else {
      this.options.onNotice(notice);
    }
  }
}
