import type { ProtocolSession } from '../../../base/node/browser-session';
import type { EventChannel } from '../../shared/channels/channel';
import type { ChannelTable } from '../channel-table';
import type {
  GuestContents,
  NewWindowRequest,
  PageContents,
  PageEvents,
  WebviewRequest,
} from '../contents';
import type { Unsubscribe } from '../events';
import { MODIFIERS } from '../guest-messages';
import type { ShellImageDecoder } from '../images';
import type { PageKey, PageNotice } from '../page-messages';
import { ChannelLink } from './channel-link';
import { ChromiumContents, removeFragment } from './contents';
import { DocumentLink } from './document-link';
import { sendDroppedFilePaths } from './dropped-files';
import { forwardEmbeddedFrameEvents } from './embedded-frame-events';
import type { HostPage, PageStream } from './guest-service';
import type { PageEndpoint } from './loopback-server';
import { watchResponsiveness } from './responsiveness';
import { interceptRequests, type WindowRequestsOptions } from './window-requests';

/**
 * The name of a global function that sends messages to the main process. The injected scripts move it into a local
 * variable before the document's own scripts run, so that the document can't call it.
 */
const BINDING = '__applicationShell';

export interface PageOptions
  extends Pick<WindowRequestsOptions, 'interfaceServer' | 'windowSession'> {
  images: ShellImageDecoder;
  channels: ChannelTable;
  road: PageEndpoint;
  /** The scripts that run in every document before the document's own scripts, in this order. */
  scripts: Promise<string[]>;
  /** The window's icon, as a data URL. */
  icon: Promise<string | null>;
  /** Returns the debugging session of the window that shows the page. Opens the window first if it is closed. */
  host: () => Promise<ProtocolSession>;
  onNotice: (notice: PageNotice) => void;
}

/** Wraps all scripts into one function, so that the document can't access the variables that they share. */
const wrapScripts = (scripts: string[], road: string, icon: string | null) => `(() => {
  const send = globalThis.${BINDING};
  delete globalThis.${BINDING};
  // Embedded frames get no connection to the main process.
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

/**
 * The page of one application window. If the browser crashes, this object stays usable, and the next call of `load`
 * opens a new window.
 */
export class ChromiumPage extends ChromiumContents<PageEvents> implements PageContents, HostPage {
  readonly kind = 'page';
  readonly contents = this;
  /** The source text of the script that runs in every document before the document's own scripts. */
  readonly script: Promise<string>;
  private readonly link: ChannelLink;
  private readonly documentLink: DocumentLink;
  /** The id of the execution context in which the document's own scripts run. */
  private context: number | null = null;
  /** The addresses that the main process itself is loading, so that listeners can't prevent these navigations. */
  private readonly expected = new Set<string>();
  /** Whether the document has started to navigate, but the browser hasn't sent the request for the new address yet. */
  private isNavigating = false;
  /** Settles when the browser has registered the script that it runs at the start of every document. */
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
      onNotice: (notice) => this.handleNotice(notice),
    });
    this.documentLink = new DocumentLink(options.road, (text) => this.link.receive(text));
    options.road.shouldWithholdKey = (key) => this.shouldWithholdKey(key);
  }

  protected attached = () => this.options.host();
  isAlive = () => !this.isDestroyed() && this.documentLink.isOpen;

  onNewWindow(handler: (request: NewWindowRequest) => void): void {
    this.newWindowHandler = handler;
  }

  requestWindow(url: string): void {
    this.newWindowHandler({ url, disposition: 'foreground-tab', hasPostBody: false });
  }

  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    return this.isAlive() && this.link.send(channel, ...args);
  }

  override async load(url: string): Promise<void> {
    const document = removeFragment(url);
    this.expected.add(document);
    try {
      await super.load(url);
      // Removes earlier entries, such as the start page, from the history, so that the user can't go back to them.
      await this.target?.send('Page.resetNavigationHistory').catch(() => {});
    } finally {
      this.expected.delete(document);
    }
  }

  /**
   * Delays loads that make no HTTP request, such as those of `data:` URLs, until the shell's scripts are installed.
   * HTTP requests are held back by `interceptRequests` instead.
   */
  protected override waitBeforeLoad(url: string): Promise<unknown> | undefined {
    return /^https?:/i.test(url) ? undefined : this.scripted;
  }

  override reload(): void {
    const url = removeFragment(this.url());
    this.expected.add(url);
    const stopWaiting = this.on('navigated', () => {
      stopWaiting();
      this.expected.delete(url);
    });
    super.reload();
  }

  isChangingDocument = () => this.expected.size > 0 || this.isNavigating;

  /** Returns whether the id belongs to this page or to a guest page in its document. */
  holds = (contentsId: number) => contentsId === this.id || this.guests.has(contentsId);

  refusesGuest(request: WebviewRequest): boolean {
    return this.isPreventedByListener('guest-requested', request);
  }

  announceGuest(guest: GuestContents): void {
    this.guests.add(guest.id);
    guest.on('destroyed', () => this.guests.delete(guest.id));
    this.emit('guest-attached', guest);
  }

  serveStream(name: string, accept: (stream: PageStream) => void): Unsubscribe {
    return this.options.road.serveStream(name, accept);
  }

  attachTo(session: ProtocolSession, startPage: string, source: string): Unsubscribe {
    const stopWatching = this.watch(session, startPage);
    // Don't await this here. The browser installs the scripts only when the first document starts to load, and the
    // document only starts to load after this method has returned.
    const scripted = Promise.all([
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source,
        includeCommandLineAPI: true,
      }),
    ]);
    forwardEmbeddedFrameEvents(
      session,
      (key) => void this.handleFrameKey(key),
      (url) => this.requestWindow(url),
      () => void this.dispatchToFrame(`new Event('save')`),
    );
    scripted.catch(() => {});
    this.scripted = scripted;
    const releaseRequests = interceptRequests(session, {
      ...this.options,
      whenScriptsInstalled: scripted,
      isNavigationBlocked: (url) => {
        this.isNavigating = false;
        if (url === startPage || this.expected.has(url)) return false;
        return this.isPreventedByListener('will-navigate', url);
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
        else sendDroppedFilePaths(session, object.objectId).catch(() => {});
      }),
      session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
        if (name !== BINDING) return;
        if (executionContextId === this.context) this.documentLink.receiveFromPipe(payload);
        else
          this.options.channels.warnOnce(
            'Refused a message from an embedded frame. Only the window’s own page may send messages to the main process.',
          );
      }),
      session.on('Page.domContentEventFired', () => {
        // The browser only opens a `beforeunload` dialog after a user gesture, so this simulates one.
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
      session.on('Page.windowOpen', ({ url }) => this.requestWindow(url)),
      watchResponsiveness(session, () => this.emit('unresponsive')),
      releaseRequests,
      stopWatching,
    ];
    return () => {
      for (const end of subscriptions) end();
      this.begin(null);
    };
  }

  /** Called when the browser process that displays the page has exited. */
  override handleProcessEnd(reason: string, exitCode: number): void {
    this.begin(null);
    super.handleProcessEnd(reason, exitCode);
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

  private shouldWithholdKey(key: PageKey): boolean {
    return this.isPreventedByListener('key-input', { type: 'keyDown', ...key });
  }

  /** Handles a shortcut that was pressed in an embedded frame as if it had been pressed in the document itself. */
  private async handleFrameKey(key: PageKey): Promise<void> {
    if (this.shouldWithholdKey(key)) return;
    const { control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey, ...press } = key;
    const modifiers = { ctrlKey, shiftKey, altKey, metaKey };
    const options = JSON.stringify({ ...press, ...modifiers, bubbles: true, cancelable: true });
    await this.dispatchToFrame(`new KeyboardEvent('keydown', ${options})`);
  }

  private async dispatchToFrame(event: string): Promise<void> {
    await this.evaluate(`void document.activeElement.dispatchEvent(${event})`).catch(() => {});
  }

  /** Pastes by simulating the keyboard shortcut, because this gives the page everything that the clipboard contains. */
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

  private handleNotice(notice: PageNotice): void {
    if (notice.name === 'key') {
      this.shouldWithholdKey(notice.key);
    } else if (notice.name === 'new-window') {
      const { url, disposition } = notice;
      this.newWindowHandler({ url, disposition, hasPostBody: false });
    } else if (notice.name === 'navigation') {
      if (!this.isPreventedByListener('will-navigate', notice.url))
        this.load(notice.url).catch(() => {});
    } else if (notice.name === 'paste') {
      this.paste().catch(() => {});
    } else if (notice.name === 'refused') {
      this.options.channels.warnOnce(
        `Refused a page’s message to the main process: ${notice.reason}`,
      );
    } else {
      this.options.onNotice(notice);
    }
  }
}
