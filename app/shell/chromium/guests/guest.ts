import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../../../../base/node/browser-session';
import type { EventChannel } from '../../../shared/channels/channel';
import type { ChannelTable } from '../../channel-table';
import type {
  DeviceEmulation,
  EvaluateOptions,
  GuestContents,
  GuestEvents,
  KeyboardInput,
  LeaveAnswer,
  MouseInput,
  NewWindowRequest,
  PageContents,
} from '../../contents';
import { Emitter } from '../../emitter';
import type { Unsubscribe } from '../../events';
import {
  type CharacterMessage,
  type CopiedContent,
  type DragMessage,
  type KeyMessage,
  type MessageFromGuestScript,
  MODIFIERS,
  type PageDialog,
  type PickerField,
  type PointerMessage,
  type SelectBox,
} from '../../guest-messages';
import type { ShellImage, ShellImageDecoder } from '../../images';
import type { ShellDialogs, ShellTheme } from '../../system';
import { ChromiumContents, removeFragment } from '../contents';
import { FileChoosers } from './file-choosers';
import type { GuestPage } from './guest-browser';
import type { BrowserLease, GuestBrowsers } from './guest-browsers';
import { ChromiumDebugger } from './guest-debugger';
import { GuestIsolatedWorld, getIsolatedWorldName } from './guest-isolated-world';
import type { GuestSession } from './guest-session';
import { HangDetector } from './hang-detector';
import { InputQueue } from './input-queue';
import { getKeyboardKey } from './key-names';

export interface GuestOptions {
  images: ShellImageDecoder;
  channels: ChannelTable;
  theme: ShellTheme;
  dialogs: Pick<ShellDialogs, 'chooseFiles'>;
  host: PageContents;
  session: GuestSession;
  browsers: GuestBrowsers;
  /** The scripts that run in each document. `world` is the number of the isolated world in which they run. */
  scripts: Promise<string[]>;
  world: number;
}

/**
 * Events for the guest element. The element only shows a picture of the page, so these events report everything else
 * that it needs, such as the mouse cursor.
 */
type SurroundingsEvents = {
  cursor: [cursor: string, title: string];
  copied: [CopiedContent];
  marked: [text: string];
  'select-box': [SelectBox | null];
  'value-box': [PickerField | null];
  'host-message': [channel: string, args: unknown[]];
  dialog: [PageDialog | null];
};

interface Pane {
  width: number;
  height: number;
  scale: number;
}

const INPUT_KINDS: Record<PointerMessage['type'], string> = {
  mousePressed: 'mouseDown',
  mouseReleased: 'mouseUp',
  mouseMoved: 'mouseMove',
  mouseWheel: 'mouseWheel',
};

const MOUSE_TYPES: Record<MouseInput['type'], PointerMessage['type']> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseWheel: 'mouseWheel',
};

const BUTTON_BITS = { left: 1, right: 2, middle: 4 };

const BLANK = 'about:blank';
/** How long to wait for a response before a page counts as blocked. */
const RESPONSE_TIMEOUT_MS = 3000;
/** A JavaScript dialog is answered automatically if its page doesn't become visible within this time. */
const SHOWN_WITHIN_MS = 3000;
/**
 * The question that appears before the user leaves a page with unsaved input. The browser doesn't let pages provide
 * their own text.
 */
const LEAVE_QUESTION = 'Leave this page? Changes you made may not be saved.';
const HISTORY_ATTEMPTS = 25;
const HISTORY_PAUSE_MS = 20;

/** Returns whether a page responds in time. A page in an endless loop doesn't. */
function isResponding(page: ProtocolSession): Promise<boolean> {
  const answer = page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
  return Promise.race([answer.then(() => true), pause(RESPONSE_TIMEOUT_MS, false)]);
}

const canBeHeldBack = (name: keyof GuestEvents) => name === 'will-navigate' || name === 'key-input';

/** A guest page. It runs in a separate browser, and the window shows a live picture of it. */
export class ChromiumGuest
  extends ChromiumContents<GuestEvents>
  implements GuestContents, GuestPage
{
  readonly kind = 'guest';
  readonly host: PageContents;
  readonly session: GuestSession;
  readonly displayEvents = new Emitter<SurroundingsEvents>();
  readonly debugger = new ChromiumDebugger(() => this.attached());
  private readonly opened: Promise<ProtocolSession>;
  private lease: BrowserLease | null = null;
  private world: GuestIsolatedWorld | null = null;
  private readonly hangDetector = new HangDetector(
    // Returns whether the page shouldn't be reported as unresponsive now: a dialog is open, another document is about
    // to replace the page, or the page is already being checked.
    () => this.awaitsDocument || this.asksUser || this.probe !== null,
    () => this.emit('stuck-changed'),
  );
  private readonly input = new InputQueue(() => this.attached(), this.hangDetector);
  private readonly frames = new Set<string>();
  private readonly addressesBeingLoaded = new Set<string>();
  private reloaded: string | null = null;
  /** The address that could not be loaded. It is set while the browser shows an error page. */
  private unreachable: string | null = null;
  private history = { first: 0, index: 0, last: 0 };
  private historyRead: Promise<void> = Promise.resolve();
  private heldEvents: (() => void)[] | null = null;
  private isSeen = false;
  private pane: Pane = { width: 1200, height: 800, scale: 1 };
  private emulation: DeviceEmulation | null = null;
  private newWindowHandler: (request: NewWindowRequest) => void = () => {};
  private leaveHandler: () => LeaveAnswer = () => 'leave';
  /** Whether the page has asked the user to confirm leaving it, and the user hasn't answered yet. */
  private isLeaveOpen = false;
  private stays = false;
  private isClosing = false;
  /** Settles when the browser has processed the answer to the last dialog, so that the page can open another one. */
  private answering: Promise<unknown> = Promise.resolve();
  /** The addresses of popups that the page has opened, but for which the browser hasn't sent a request yet. */
  private readonly popups = new Set<string>();
  private dialogs = { count: 0, areSilenced: false };
  private question: string | null = null;
  private showWaitingDialog: (() => void) | null = null;
  private probe: Promise<void> | null = null;
  /** Whether the page has requested another document that hasn't loaded yet. */
  private awaitsDocument = false;
  /** Whether the process of an unresponsive page is being ended. */
  private isEnding = false;

  constructor(private readonly options: GuestOptions) {
    super(options.images);
    this.host = options.host;
    this.session = options.session;
    this.opened = this.open();
    // Prevents an unhandled rejection here. Callers get the same error from `attached`.
    this.opened.catch(() => {});
  }

  attached = () => this.opened;
  isAlive = () => !this.isDestroyed() && this.world?.isReady === true;
  getDialogText = () => this.question;
  isStuck = () => this.hangDetector.isStuck;
  hasStayedOpen = () => this.stays;
  canGoBack = () => this.history.index > this.history.first;
  canGoForward = () => this.history.index < this.history.last;
  goBack = () => this.goInHistory(-1);
  goForward = () => this.goInHistory(1);

  /** Whether the page is blocked until the user has answered a dialog. */
  private get asksUser(): boolean {
    return this.question !== null || this.showWaitingDialog !== null;
  }

  /** Whether the user can see the page, and answer its dialogs. */
  get isShown(): boolean {
    return this.isSeen;
  }

  set isShown(isShown: boolean) {
    this.isSeen = isShown;
    if (isShown) this.showWaitingDialog?.();
  }

  stop(): void {
    this.target?.send('Page.stopLoading').catch(() => {});
  }

  /**
   * Logs a warning instead of opening the developer tools, which would appear in the guest page's invisible browser.
   */
  override openDeveloperTools(): void {
    console.warn('[shell] A guest page has no developer tools.');
  }

  onNewWindow(handler: (request: NewWindowRequest) => void): void {
    this.newWindowHandler = handler;
  }

  onLeave(handler: () => LeaveAnswer): void {
    this.leaveHandler = handler;
  }

  async leave(): Promise<boolean> {
    const { target } = this;
    if (!target) return true;
    await this.dismissQuestion();
    this.stays = false;
    this.isClosing = true;
    const subscriptions: Unsubscribe[] = [];
    const settled = new Promise<void>((resolve) => {
      subscriptions.push(
        target.connection.on('Target.detachedFromTarget', ({ sessionId }) => {
          if (sessionId === target.id) resolve();
        }),
        target.on('Page.javascriptDialogClosed', () => {
          if (this.stays) resolve();
        }),
        this.on('destroyed', resolve),
      );
    });
    const close = () => {
      target.send('Page.close').catch(() => {});
      return Promise.race([settled.then(() => true), pause(RESPONSE_TIMEOUT_MS, false)]);
    };
    const isResponsive = isResponding(target);
    let isSettled = await close();
    if (!isSettled && !this.isLeaveOpen && (await isResponsive)) isSettled = await close();
    // The time limit doesn't apply while the user is being asked whether to leave the page.
    if (!isSettled && this.isLeaveOpen) await settled;
    for (const end of subscriptions) end();
    this.isClosing = false;
    return !this.stays;
  }

  override async load(url: string): Promise<void> {
    const address = this.session.toBrowserAddress(url);
    const document = removeFragment(address);
    this.addressesBeingLoaded.add(document);
    try {
      await super.load(address);
      await this.historyRead;
    } finally {
      this.addressesBeingLoaded.delete(document);
    }
  }

  override reload(): void {
    this.reloaded = removeFragment(this.unreachable ?? this.url());
    void this.endIfStuck().then(() => super.reload());
  }

  protected override waitBeforeLoad(): Promise<unknown> {
    return this.endIfStuck().then(() => {
      this.stays = false;
    });
  }

  private endIfStuck(): Promise<void> {
    this.probe ??= this.endUnlessItAnswers().finally(() => {
      this.probe = null;
    });
    return this.probe;
  }

  /**
   * Ends the process of a page that doesn't respond, for example because of an endless loop. Otherwise, the browser
   * could never load another page in its place.
   */
  private async endUnlessItAnswers(): Promise<void> {
    const page = this.target;
    if (!page) return;
    await this.dismissQuestion();
    // Returns early if the page is still loading another document. The page can't respond during that time, so a
    // missing response wouldn't mean that it is stuck.
    if (this.awaitsDocument) return;
    if ((await isResponding(page)) || this.isDestroyed()) return;
    this.isEnding = true;
    // Waits until the page's process has ended, because the browser might otherwise load the next page in this process.
    await new Promise<void>((resolve) => {
      const end = () => {
        stopListening();
        resolve();
      };
      const stopListening = page.on('Inspector.targetCrashed', end);
      page.send('Page.crash').catch(end);
    });
    this.isEnding = false;
  }

  /** Closes the page's open dialog, if there is one, because the user can no longer answer it. */
  private dismissQuestion(): Promise<unknown> {
    if (this.asksUser) this.answerDialog(false, '', !this.isLeaveOpen);
    return this.answering;
  }

  /**
   * Handles the end of the page's process. This isn't reported if the application has ended the process of an
   * unresponsive page, because a new page replaces it immediately.
   */
  protected override handleProcessEnd(reason: string, exitCode: number): void {
    if (this.isEnding && reason === 'crashed') this.forgetFrames();
    else super.handleProcessEnd(reason, exitCode);
  }

  /**
   * Emits an event. After a navigation, events are delayed until the history has been read, so that `canGoBack` and
   * `canGoForward` are correct when listeners call them.
   */
  override emit<Name extends keyof GuestEvents>(name: Name, ...args: GuestEvents[Name]): void {
    const emitEvent = () => super.emit(name, ...args);
    if (name === 'destroyed') this.releaseEvents();
    if (this.heldEvents && !canBeHeldBack(name)) {
      this.heldEvents.push(emitEvent);
      return;
    }
    if (name === 'navigated') {
      this.heldEvents = [emitEvent];
      this.historyRead = this.readHistory().finally(() => this.releaseEvents());
      return;
    }
    emitEvent();
  }

  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    if (!this.isAlive()) return false;
    void this.world?.order({ kind: 'event', channel: channel.name, args: [...args] });
    return true;
  }

  async evaluateIsolated<Result>(
    world: number,
    script: string,
    options: EvaluateOptions = {},
  ): Promise<Result> {
    const page = await this.attached();
    const { executionContextId } = await this.hangDetector.heed(
      page.send('Page.createIsolatedWorld', {
        frameId: page.targetId,
        worldName: getIsolatedWorldName(world),
      }),
    );
    return this.run(page, { expression: script, contextId: executionContextId }, options);
  }

  async sendInput(input: MouseInput | KeyboardInput): Promise<void> {
    if ('x' in input) {
      const { type, x, y, button, clickCount = 1, deltaX = 0, deltaY = 0 } = input;
      const pressed = button ?? (type === 'mouseMove' || type === 'mouseWheel' ? 'none' : 'left');
      await this.dispatchPointer({
        type: MOUSE_TYPES[type],
        x,
        y,
        button: pressed,
        buttons: type === 'mouseDown' && pressed !== 'none' ? BUTTON_BITS[pressed] : 0,
        clickCount: type === 'mouseDown' || type === 'mouseUp' ? clickCount : 0,
        modifiers: 0,
        deltaX,
        deltaY,
      });
      return;
    }
    const modifiers = (input.modifiers ?? []).reduce((bits, name) => bits | MODIFIERS[name], 0);
    if (input.type === 'char') {
      await this.input.send('Input.dispatchKeyEvent', { type: 'char', text: input.key, modifiers });
      return;
    }
    const { key, code, keyCode } = getKeyboardKey(input.key);
    await this.input.send('Input.dispatchKeyEvent', {
      type: input.type === 'keyUp' ? 'keyUp' : 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      modifiers,
    });
  }

  insertText(text: string): Promise<void> {
    return this.input.send('Input.insertText', { text });
  }

  /**
   * Takes a screenshot of the page. If the page emulates another device, the browser enlarges the page for the
   * screenshot, and sometimes leaves it enlarged. Clicks would then miss their targets, so this method restores the
   * page's size.
   */
  override async capture(): Promise<ShellImage> {
    try {
      return await super.capture();
    } finally {
      if (this.emulation) await this.updateSize().catch(() => {});
    }
  }

  async emulate(emulation: DeviceEmulation | null): Promise<void> {
    this.emulation = emulation;
    await this.updateSize();
  }

  /** The scale at which the page is drawn while it emulates another device's screen. 1 is the actual size. */
  get drawingScale(): number {
    return this.emulation?.drawingScale ?? 1;
  }

  /** Adapts the page to the size and scale of the area in the window that shows it. */
  async layOut(pane: Pane): Promise<void> {
    this.pane = pane;
    await this.updateSize();
  }

  /** Sends the user's pointer input to the page, after emitting an event for the main process. */
  receivePointer(pointer: PointerMessage): void {
    if (pointer.type !== 'mouseMoved') this.emit('input', { kind: INPUT_KINDS[pointer.type] });
    this.dispatchPointer(pointer).catch(() => {});
  }

  receiveDrag({ type, x, y, files }: DragMessage): void {
    const { scale } = this.pane;
    const data = {
      items: [],
      // The paths of dragged files are known only at the drop. Until then, any existing file serves as a placeholder.
      files: type === 'drop' ? files : [process.execPath],
      dragOperationsMask: 1,
    };
    this.input
      .send('Input.dispatchDragEvent', { type, x: x * scale, y: y * scale, data })
      .catch(() => {});
  }

  receiveKey({ isDown, key, code, keyCode, location, modifiers, isRepeat }: KeyMessage): void {
    const type = isDown ? 'keyDown' : 'keyUp';
    this.emit('input', { kind: type });
    const isHeldBack = this.isPreventedByListener('key-input', {
      type,
      key,
      code,
      keyCode,
      control: (modifiers & MODIFIERS.control) !== 0,
      shift: (modifiers & MODIFIERS.shift) !== 0,
      alt: (modifiers & MODIFIERS.alt) !== 0,
      meta: (modifiers & MODIFIERS.meta) !== 0,
      isAutoRepeat: isRepeat,
    });
    if (isHeldBack) return;
    // Ends full-screen mode and pointer lock when Escape is pressed. As in every browser, the page doesn't receive that
    // key press.
    if (isDown && key === 'Escape' && this.world?.releaseScreenAndPointer()) return;
    this.input
      .send('Input.dispatchKeyEvent', {
        type: isDown ? 'rawKeyDown' : type,
        key,
        code,
        windowsVirtualKeyCode: keyCode,
        location,
        modifiers,
        autoRepeat: isRepeat,
      })
      .catch(() => {});
  }

  receiveCharacter(character: CharacterMessage): void {
    this.input.send('Input.dispatchKeyEvent', { type: 'char', ...character }).catch(() => {});
  }

  async paste(content: CopiedContent): Promise<void> {
    // Waits until the guest page's clipboard has the content, because the key press below pastes it.
    await this.world?.order({ kind: 'fill-clipboard', content });
    const key = { key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86 };
    const modifiers = process.platform === 'darwin' ? MODIFIERS.meta : MODIFIERS.control;
    const press = { ...key, modifiers, commands: ['paste'] };
    await this.input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press });
    await this.input.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, modifiers });
  }

  /** Shows text that an input method is still composing. */
  compose(text: string): void {
    const { length } = text;
    this.input
      .send('Input.imeSetComposition', { text, selectionStart: length, selectionEnd: length })
      .catch(() => {});
  }

  choose(index: number | null): void {
    void this.world?.order({ kind: 'choose', index });
  }

  /** Fills in the date, time or color that the user has chosen. */
  enter(value: string): void {
    void this.world?.order({ kind: 'enter', value });
  }

  answerDialog(accept: boolean, promptText: string, silence: boolean): void {
    if (silence) this.dialogs.areSilenced = true;
    if (this.isLeaveOpen) this.stays = !accept;
    this.displayEvents.emit('dialog', null);
    const answer = this.target?.send('Page.handleJavaScriptDialog', { accept, promptText });
    this.answering = answer?.catch(() => {}) ?? Promise.resolve();
  }

  ownsFrame = (frameId: string) => this.frames.has(frameId);

  allowsNavigation(url: string): boolean {
    if (this.addressesBeingLoaded.has(url)) return true;
    const isReload = url === this.reloaded;
    this.reloaded = null;
    if (isReload) return true;
    return !this.isPreventedByListener('will-navigate', this.session.toInternalAddress(url));
  }

  reportRefusedWindow({ url, hasPostBody }: Pick<NewWindowRequest, 'url' | 'hasPostBody'>): void {
    const isPopup = this.popups.delete(url) || this.popups.delete(BLANK);
    const disposition = isPopup ? 'other' : 'foreground-tab';
    this.newWindowHandler({ url, disposition, hasPostBody });
  }

  reportRefusedDownload(url: string): void {
    this.emit('download-refused', url);
  }

  reportRefusedProgram(): void {
    this.emit('program-refused');
  }

  close(): void {
    if (this.isDestroyed()) return;
    const { target } = this;
    this.discard();
    this.debugger.detach();
    if (target) this.lease?.browser.closePage(target);
    this.lease?.release();
  }

  private async open(): Promise<ProtocolSession> {
    const { browsers, scripts, world, channels, theme, dialogs } = this.options;
    this.lease = await browsers.acquire(this.session);
    const { browser } = this.lease;
    const texts = await scripts;
    const page = await browser.openPage(this);
    const giveUpIfRemoved = () => {
      if (!this.isDestroyed()) return;
      browser.closePage(page);
      this.lease?.release();
      throw new Error('The web page was closed before it had opened.');
    };
    giveUpIfRemoved();
    this.watch(page);
    const fileChoosers = new FileChoosers((options) => {
      this.emit('files-wanted');
      return this.isShown ? dialogs.chooseFiles(options) : null;
    });
    this.world = new GuestIsolatedWorld(page, {
      guest: this,
      channels,
      world,
      scripts: texts,
      onEmbedded: (session) => {
        this.followFrames(session);
        fileChoosers.answer(session);
      },
      onNotice: (notice) => this.handleNotice(notice),
    });
    this.follow(page);
    const stopWaiting = page.connection.onClose(() => void this.loseBrowser(browser.ended()));
    this.on('destroyed', stopWaiting);
    fileChoosers.answer(page);
    this.applyTheme(page);
    this.on(
      'destroyed',
      theme.on('changed', () => this.applyTheme(page)),
    );
    await Promise.all([this.world.install(), this.updateSize()]);
    giveUpIfRemoved();
    return page;
  }

  /** Tells the page whether the theme is dark, because a browser without a window doesn't know the system's theme. */
  private applyTheme(page: ProtocolSession): void {
    const value = this.options.theme.prefersDark() ? 'dark' : 'light';
    page
      .send('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value }],
      })
      .catch(() => {});
  }

  private follow(page: ProtocolSession): void {
    this.followFrames(page);
    page.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId !== page.targetId || /^(sameD|historySameD)ocument$/.test(navigationType)) return;
      this.awaitsDocument = true;
    });
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === page.targetId) this.awaitsDocument = false;
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== page.targetId) return;
      this.awaitsDocument = false;
      this.hangDetector.end();
      this.unreachable = frame.unreachableUrl ?? null;
      // Reads the history again, because an error page also adds an entry to it, but causes no "navigated" event.
      if (frame.unreachableUrl) this.historyRead = this.readHistory();
      this.dialogs = { count: 0, areSilenced: false };
      this.popups.clear();
      this.displayEvents.emit('select-box', null);
      this.displayEvents.emit('value-box', null);
    });
    page.on('Page.javascriptDialogOpening', (dialog) => this.handleDialog(dialog));
    page.on('Page.javascriptDialogClosed', () => this.displayEvents.emit('dialog', null));
    page.on('Page.javascriptDialogClosed', () => {
      this.question = null;
      this.showWaitingDialog = null;
      this.isLeaveOpen = false;
    });
  }

  /** Keeps track of the frames in one process, and of the windows that they try to open. */
  private followFrames(session: ProtocolSession): void {
    session.on('Page.frameAttached', ({ frameId }) => this.frames.add(frameId));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.frames.delete(frameId);
    });
    session.on('Page.windowOpen', ({ url, windowFeatures }) => {
      this.popups.delete(BLANK);
      // Handles only popups, and ignores other new windows, which have a toolbar.
      if (windowFeatures.includes('toolbar')) return;
      this.popups.add(url || BLANK);
      if (!url || url === BLANK) {
        this.newWindowHandler({ url: BLANK, disposition: 'other', hasPostBody: false });
      }
    });
    session.on('Page.frameRequestedNavigation', ({ url, disposition, reason }) => {
      if (disposition !== 'newTab' && disposition !== 'newWindow') return;
      this.newWindowHandler({
        url,
        disposition: disposition === 'newTab' ? 'background-tab' : 'other',
        hasPostBody: reason === 'formSubmissionPost',
      });
    });
  }

  private handleNotice(notice: MessageFromGuestScript): void {
    const { displayEvents: surroundings } = this;
    if (notice.kind === 'title') this.describe(notice);
    if (notice.kind === 'favicons') this.emit('favicons-changed', notice.urls);
    // Updates the page's size, which changes when the page enters or leaves full-screen mode.
    if (notice.kind === 'full-screen') this.updateSize().catch(() => {});
    if (notice.kind === 'recording') this.emit('recording-refused');
    if (notice.kind === 'printing') this.emit('printing-refused');
    if (notice.kind === 'reload') this.reload();
    if (notice.kind === 'program') this.reportRefusedProgram();
    if (notice.kind === 'cursor') surroundings.emit('cursor', notice.cursor, notice.title);
    if (notice.kind === 'copied') surroundings.emit('copied', notice.content);
    if (notice.kind === 'marked') surroundings.emit('marked', notice.text);
    if (notice.kind === 'select-box') surroundings.emit('select-box', notice.box);
    if (notice.kind === 'value-box') surroundings.emit('value-box', notice.box);
    if (notice.kind === 'host-message') {
      surroundings.emit('host-message', notice.channel, notice.args);
    }
  }

  private handleDialog(dialog: Protocol.Page.JavascriptDialogOpeningEvent): void {
    if (this.world?.answerIfScriptRequest(dialog)) return;
    this.isLeaveOpen = dialog.type === 'beforeunload';
    if (this.isLeaveOpen) {
      const decision = this.leaveHandler();
      if (decision !== 'ask-user') {
        this.answerDialog(decision === 'leave', '', false);
        return;
      }
      this.emit('leave-asked');
    }
    if (this.isShown || !(this.isLoading() || this.isLeaveOpen)) {
      this.showDialog(dialog);
      return;
    }
    const askOnce = () => {
      if (this.showWaitingDialog !== askOnce) return;
      this.showWaitingDialog = null;
      this.showDialog(dialog);
    };
    this.showWaitingDialog = askOnce;
    setTimeout(askOnce, SHOWN_WITHIN_MS).unref();
  }

  private showDialog({
    type,
    message,
    defaultPrompt = '',
  }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    const isSeen = this.isShown && (this.isLeaveOpen || !this.dialogs.areSilenced);
    if (!isSeen) {
      this.answerDialog(type === 'alert', '', false);
      return;
    }
    if (!this.isLeaveOpen) this.dialogs.count++;
    this.question = this.isLeaveOpen ? LEAVE_QUESTION : message;
    this.displayEvents.emit('dialog', {
      type,
      message: this.question,
      defaultText: defaultPrompt,
      isRepeated: this.dialogs.count > 1 && !this.isLeaveOpen,
      takesKeyboard: this.isLeaveOpen && (this.awaitsDocument || this.isClosing),
    });
  }

  private async loseBrowser(ended: Promise<number | string>): Promise<void> {
    const ending = await ended;
    if (this.isDestroyed()) return;
    const reason = typeof ending === 'string' ? 'killed' : ending === 0 ? 'clean-exit' : 'crashed';
    this.handleProcessEnd(reason, typeof ending === 'string' ? 0 : ending);
  }

  private async updateSize(): Promise<void> {
    const { target, pane, emulation } = this;
    if (!target) return;
    const { width, height, drawingScale } = emulation ?? { ...pane, drawingScale: 1 };
    // Draws the page at the screen's resolution, so that its picture isn't blurred.
    const scale = drawingScale * pane.scale;
    await Promise.all([
      target.send('Emulation.setVisibleSize', {
        width: Math.max(1, Math.round(width * scale)),
        height: Math.max(1, Math.round(height * scale)),
      }),
      target.send('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: emulation ? 1 : pane.scale,
        scale,
        mobile: emulation?.mobile ?? false,
        dontSetVisibleSize: true,
        ...(emulation && { screenWidth: width, screenHeight: height, positionX: 0, positionY: 0 }),
      }),
    ]);
  }

  private async dispatchPointer(pointer: PointerMessage): Promise<void> {
    const { scale } = this.pane;
    await this.input.send('Input.dispatchMouseEvent', {
      ...pointer,
      x: pointer.x * scale,
      y: pointer.y * scale,
    });
  }

  private releaseEvents(): void {
    const events = this.heldEvents ?? [];
    this.heldEvents = null;
    for (const event of events) event();
  }

  /**
   * Reads the page's history from the browser. Tries several times, because this briefly fails while the page moves to
   * another process.
   */
  private async askHistory(): Promise<Protocol.Page.GetNavigationHistoryResponse | null> {
    for (let attempt = 0; this.target && attempt < HISTORY_ATTEMPTS; attempt++) {
      const history = await this.target.send('Page.getNavigationHistory').catch(() => null);
      if (history) return history;
      await pause(HISTORY_PAUSE_MS);
    }
    return null;
  }

  private async readHistory(): Promise<void> {
    const history = await this.askHistory();
    if (!history) return;
    const { currentIndex: index, entries } = history;
    // Finds the first real entry. The history of each guest page begins with one or two blank pages, and the user can't
    // go back to those.
    const first = entries.findIndex(({ url }) => url !== BLANK);
    this.history = { first: first < 0 ? index : first, index, last: entries.length - 1 };
  }

  private goInHistory(steps: number): void {
    this.askHistory()
      .then((history) => {
        const entry = history?.entries[history.currentIndex + steps];
        return entry && this.target?.send('Page.navigateToHistoryEntry', { entryId: entry.id });
      })
      .catch(() => {});
  }
}
