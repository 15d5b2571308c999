/*
 * Simulates window pages and guest pages in memory, with the events that a load causes but without
 * a browser. A shared base class holds the address and the state flags, and its `load` is the path
 * that `navigate`, `reload` and a guest's history all take. A window page creates its guests
 * itself after asking its listeners, and takes their sessions from the shared session store. Each
 * guest builds its history from its own `navigated` events and is discarded together with its
 * host. Scripts, messages and input are recorded in arrays in the order of the calls.
 */
import type { EventChannel } from '../../shared/channels/channel';
import type {
  ContentsEvents,
  DebuggerEvents,
  DeviceEmulation,
  EvaluateOptions,
  GuestContents,
  GuestDebugger,
  GuestEvents,
  KeyboardInput,
  LeaveAnswer,
  LoadFailure,
  MouseInput,
  NewWindowRequest,
  PageContents,
  PageEvents,
  WebviewRequest,
} from '../contents';
import { Emitter } from '../emitter';
import type { ShellImage } from '../images';
import { copyAsIfSentToProcess } from '../value-serialization';
import { FakeImage } from './images';
import type { FakeSession, FakeSessions } from './session';

/**
 * Window pages and guests count with the same variable, so no two of them share an id. It is never
 * reset; the first one gets 1.
 */
let lastId = 0;

/**
 * The base class of the fake window page and the fake guest page. `Events` contains all events of the subclass,
 * including those that the other subclass doesn't have.
 */
abstract class FakeContents<Events extends ContentsEvents> extends Emitter<Events> {
  readonly id = ++lastId;
  /** The events that the main process has sent to the page, in order. */
  readonly sent: { channel: string; args: unknown[] }[] = [];
  readonly evaluated: string[] = [];
  readonly reloads: string[] = [];
  /** Determines what `evaluate` returns. Tests can replace this function. */
  answerScript: (script: string) => unknown = () => undefined;
  picture: ShellImage = new FakeImage();
  /** Maps URLs to the errors that loading them causes. */
  readonly failures = new Map<string, Pick<LoadFailure, 'code' | 'description'>>();
  private address = '';
  private destroyed = false;
  private crashed = false;
  private loading = false;
  private newWindowHandler: (request: NewWindowRequest) => void = () => {};

  url = () => this.address;
  title = () => '';
  isDestroyed = () => this.destroyed;
  isAlive = () => !this.destroyed && !this.crashed && this.address !== '';
  isLoading = () => this.loading;
  isLoadingMainFrame = () => this.loading;

  /**
   * The same object, seen as an emitter of just the shared events. Inside the generic class,
   * TypeScript can't check event arguments against the still unknown `Events`. Listeners that were
   * added through the subclass receive these events as well.
   */
  private get common(): Emitter<ContentsEvents> {
    return this as unknown as Emitter<ContentsEvents>;
  }

  async load(url: string): Promise<void> {
    // Set before the first event, so that listeners of `loading-started` already see `isLoading()`
    // return true.
    this.loading = true;
    this.common.emit('loading-started');
    this.common.emit('navigation-started', { url, isMainFrame: true, isSameDocument: false });
    // Lets the caller continue while the page is still loading. Until then, `url()` returns the
    // previous address, and a test can discard the page in between.
    await Promise.resolve();
    if (this.destroyed) throw new Error('ERR_ABORTED (-3)');
    // A failure keeps the previous address and crash state, so a page that was alive stays alive.
    // With the code -105 and the description "ERR_NAME_NOT_RESOLVED", listeners get `load-failed`,
    // then `loading-stopped`, and the promise rejects with "ERR_NAME_NOT_RESOLVED (-105)".
    const failure = this.failures.get(url);
    if (failure) {
      this.common.emit('load-failed', { ...failure, url, isMainFrame: true });
      this.stopLoading();
      throw new Error(`${failure.description} (${failure.code})`);
    }
    // The address and the crash flag change before the events, because listeners of `navigated` or
    // `document-ready` may read `url()` or call `send`, which needs a living page. A successful
    // load thus also revives a crashed page.
    this.address = url;
    this.crashed = false;
    this.common.emit('navigated', { url, isSameDocument: false });
    this.common.emit('document-ready');
    this.common.emit('load-finished');
    this.stopLoading();
  }

  /** Ends the loading state after the event `load-finished`, as Chromium does. */
  private stopLoading(): void {
    this.loading = false;
    this.common.emit('loading-stopped');
  }

  reload(): void {
    this.reloads.push(this.address);
    // Callers of `reload` get no promise, so a failure reaches them only through `load-failed`.
    // Without the `catch`, it would be an unhandled rejection.
    this.load(this.address).catch(() => {});
  }

  /** Simulates that the page follows a link. Returns false if a listener prevented the navigation. */
  async navigate(url: string): Promise<boolean> {
    // Only this method asks the listeners of `will-navigate`; a direct call of `load` skips them.
    // If the load itself fails, the promise rejects instead of returning false.
    if (this.common.isPreventedByListener('will-navigate', url)) return false;
    await this.load(url);
    return true;
  }

  async evaluate<Result>(script: string, _options?: EvaluateOptions): Promise<Result> {
    this.evaluated.push(script);
    // Because of the `await`, `answerScript` may return a plain value or a promise. An error that
    // it throws rejects the promise of `evaluate`.
    return (await this.answerScript(script)) as Result;
  }

  capture = async (): Promise<ShellImage> => this.picture;

  openDeveloperTools(): void {
    this.common.emit('developer-tools-opened');
  }

  onNewWindow(handler: (request: NewWindowRequest) => void): void {
    this.newWindowHandler = handler;
  }

  /** Simulates that the page tries to open a new window. */
  requestNewWindow(request: Partial<NewWindowRequest> & { url: string }): void {
    this.newWindowHandler({ disposition: 'foreground-tab', hasPostBody: false, ...request });
  }

  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    // False before the first successful load, after a crash and after `discard`. Such events
    // aren't recorded in `sent`.
    if (!this.isAlive()) return false;
    this.sent.push({ channel: channel.name, args: copyAsIfSentToProcess([...args]) });
    return true;
  }

  /** Simulates that the page's process crashes. */
  crash(reason = 'crashed', exitCode = 139): void {
    // The address stays, so `reload` can load the same page again, which clears this flag.
    this.crashed = true;
    this.common.emit('process-gone', { reason, exitCode });
  }

  /** Simulates that the page is destroyed, for example because its window was closed. */
  discard(): void {
    if (this.destroyed) return;
    // Set before the event, so that a listener that calls `discard` again returns at once and
    // `destroyed` is emitted only once.
    this.destroyed = true;
    this.common.emit('destroyed');
  }
}

export class FakePage extends FakeContents<PageEvents> implements PageContents {
  readonly kind = 'page';
  readonly guests: FakeGuest[] = [];

  constructor(private readonly sessions: FakeSessions) {
    super();
  }

  /** Simulates that the page adds a guest element. Returns undefined if a listener prevented that. */
  attachGuest(request: Partial<WebviewRequest> & { partition: string }): FakeGuest | undefined {
    const fullRequest = { source: 'about:blank', allowsPopups: true, ...request };
    // Asked before the guest exists, so a prevented request uses up no id and creates no session.
    if (this.isPreventedByListener('guest-requested', fullRequest)) return undefined;
    const guest = new FakeGuest(this.sessions.fromPartition(fullRequest.partition), this);
    // Added before the event, so that listeners of `guest-attached` already find the guest in
    // `guests`.
    this.guests.push(guest);
    this.emit('guest-attached', guest);
    return guest;
  }
}

export class FakeDebugger extends Emitter<DebuggerEvents> implements GuestDebugger {
  private attached = false;
  readonly commands: { method: string; params: Record<string, unknown> }[] = [];
  answer: (method: string, params: Record<string, unknown>) => Record<string, unknown> = () => ({});

  isAttached = () => this.attached;

  async attach(): Promise<void> {
    this.attached = true;
  }

  detach(): void {
    if (!this.attached) return;
    this.attached = false;
    this.emit('detached', 'detached by the application');
  }

  async send(method: string, params: Record<string, unknown> = {}) {
    // The method is async, so callers get a rejected promise, not an exception. The command isn't
    // recorded.
    if (!this.attached) throw new Error('The debugger is not attached to the embedded web page.');
    this.commands.push({ method, params });
    return this.answer(method, params);
  }
}

export class FakeGuest extends FakeContents<GuestEvents> implements GuestContents {
  readonly kind = 'guest';
  readonly debugger = new FakeDebugger();
  readonly inputs: (MouseInput | KeyboardInput | { text: string })[] = [];
  emulation: DeviceEmulation | null = null;
  getDialogText = () => null;
  isStuck = () => false;
  /** Decides what happens if the page asks for confirmation before the user leaves it. */
  leaveHandler: () => LeaveAnswer = () => 'leave';
  private readonly visited: string[] = [];
  /**
   * The index of the current entry in `visited`; -1 while the history is empty, which makes both
   * `canGoBack` and `canGoForward` return false.
   */
  private position = -1;

  constructor(
    readonly session: FakeSession,
    readonly host: FakePage,
  ) {
    super();
    host.on('destroyed', () => this.discard());
    this.on('navigated', ({ url }) => {
      // True after a reload, and after `travel`, which has already moved the position to the
      // loaded entry. Without this check, going back would add an entry and drop the forward ones.
      if (this.visited[this.position] === url) return;
      // Drops all entries after the current one and appends the new address. With the entries a,
      // b, c and position 0, loading d makes the position 1 and the entries a, d. The delete count
      // may exceed what is left, as `splice` stops at the end.
      this.visited.splice(++this.position, this.visited.length, url);
    });
  }

  canGoBack = () => this.position > 0;
  canGoForward = () => this.position < this.visited.length - 1;
  goBack = () => this.travel(-1);
  goForward = () => this.travel(1);
  stop(): void {}
  /**
   * Resolves to true without calling `leaveHandler`. A test that wants the handler's answer calls
   * that field itself.
   */
  leave = async () => true;
  hasStayedOpen = () => false;

  onLeave(handler: () => LeaveAnswer): void {
    this.leaveHandler = handler;
  }

  evaluateIsolated<Result>(_world: number, script: string): Promise<Result> {
    // The world is ignored: the script lands in `evaluated` and is answered by `answerScript`,
    // like any other.
    return this.evaluate(script);
  }

  async sendInput(input: MouseInput | KeyboardInput): Promise<void> {
    this.inputs.push(input);
  }

  async insertText(text: string): Promise<void> {
    this.inputs.push({ text });
  }

  async emulate(emulation: DeviceEmulation | null): Promise<void> {
    this.emulation = emulation;
  }

  private travel(step: number): void {
    const url = this.visited[this.position + step];
    // At either end of the history, the index points outside the array, so going back from
    // position 0 does nothing.
    if (url === undefined) return;
    this.position += step;
    this.load(url).catch(() => {});
  }
}
