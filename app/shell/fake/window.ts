/*
 * Simulates windows, their overlay views and the list that creates them, without drawing anything.
 * Calls change plain state and emit the matching events, mostly only when something really
 * changes. Destroying a window discards its page and emits `closed`, upon which the list checks
 * whether all its windows are gone.
 */
import { Emitter } from '../emitter';
import type { ShellSession } from '../session';
import type {
  InterfaceSource,
  OverlayView,
  Rectangle,
  ShellWindow,
  ShellWindows,
  WindowEvents,
  WindowOptions,
} from '../window';
import { FakePage } from './contents';
import type { FakeSessions } from './session';

export class FakeView implements OverlayView {
  url: string | null = null;
  bounds: Rectangle | null = null;
  isVisible = true;
  isClosed = false;
  private readonly rules = new Set<(url: string) => boolean>();

  constructor(readonly session: ShellSession) {}

  async load(url: string): Promise<void> {
    this.url = url;
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
  }

  setVisible(visible: boolean): void {
    this.isVisible = visible;
  }

  close(): void {
    this.isClosed = true;
  }

  /**
   * Returns a function that removes the rule. The rules form a set, so the same function added
   * twice counts once and one removal drops it.
   */
  onNavigation(rule: (url: string) => boolean) {
    this.rules.add(rule);
    return () => this.rules.delete(rule);
  }

  /**
   * All rules have to agree; without any rule, every address is admitted.
   */
  admits = (url: string) => [...this.rules].every((rule) => rule(url));
}

/**
 * Shared by all instances of `FakeWindows` in this module, so ids continue from one shell to the
 * next and a test shouldn't expect a fixed number.
 */
let lastId = 0;

export class FakeWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly id = ++lastId;
  readonly contents: FakePage;
  readonly views: FakeView[] = [];
  minimumSize: { width: number; height: number };
  isResizable: boolean;
  isMaximizable = true;
  isFullScreenable = true;
  private area: Rectangle;
  private state = {
    destroyed: false,
    visible: false,
    focused: false,
    small: false,
    large: false,
    full: false,
  };

  constructor(
    readonly options: WindowOptions,
    sessions: FakeSessions,
  ) {
    super();
    this.contents = new FakePage(sessions);
    this.area = { x: 0, y: 0, width: options.width, height: options.height };
    this.minimumSize = { width: options.minimumWidth ?? 0, height: options.minimumHeight ?? 0 };
    this.isResizable = options.resizable ?? true;
    // Removes itself at the first finished load, so later loads don't emit `ready-to-show` again.
    const stopWaiting = this.contents.on('load-finished', () => {
      stopWaiting();
      this.emit('ready-to-show');
    });
  }

  isDestroyed = () => this.state.destroyed;
  isFocused = () => this.state.focused;
  isVisible = () => this.state.visible;
  isMinimized = () => this.state.small;
  isMaximized = () => this.state.large;
  isFullScreen = () => this.state.full;
  /**
   * Returns a copy, so that callers can't change the window's area past `setBounds` and its
   * events.
   */
  bounds = () => ({ ...this.area });

  show(): void {
    if (this.state.visible) return;
    this.state.visible = true;
    this.emit('show');
    // Has to follow the change of `visible`, because `focus` ignores hidden windows. Listeners get
    // `show` before `focus`.
    this.focus();
  }

  focus(): void {
    if (this.state.focused || !this.state.visible) return;
    this.state.focused = true;
    this.emit('focus');
  }

  /** Simulates that the user switches to another window. */
  blur(): void {
    if (!this.state.focused) return;
    this.state.focused = false;
    this.emit('blur');
  }

  /**
   * A minimized window loses the focus but still counts as visible. `restore` doesn't give the
   * focus back.
   */
  minimize(): void {
    this.state.small = true;
    this.blur();
  }

  maximize(): void {
    if (this.isMaximizable) this.state.large = true;
  }

  restore(): void {
    this.state.small = false;
  }

  setFullScreen(fullScreen: boolean): void {
    // Leaving full screen always works; only entering it depends on `isFullScreenable`.
    if (this.isFullScreenable || !fullScreen) this.state.full = fullScreen;
  }

  close(): void {
    // Listeners can prevent this way of closing, whereas calling `destroy` directly doesn't ask
    // them.
    if (!this.state.destroyed && !this.isPreventedByListener('close-requested')) this.destroy();
  }

  destroy(): void {
    if (this.state.destroyed) return;
    // Set before `closed` is emitted, because the listener in `FakeWindows.create` counts this
    // window as destroyed already. It also keeps a repeated call from emitting twice.
    this.state.destroyed = true;
    this.contents.discard();
    this.emit('closed');
  }

  /**
   * Raises each side to its minimum: with a minimum of 400 × 300, a request for 200 × 500 gives
   * 400 × 500. The events compare the resulting area, so asking a window at its minimum to shrink
   * emits no `resize`.
   */
  setBounds(bounds: Rectangle): void {
    const before = this.area;
    this.area = {
      ...bounds,
      width: Math.max(bounds.width, this.minimumSize.width),
      height: Math.max(bounds.height, this.minimumSize.height),
    };
    if (before.x !== this.area.x || before.y !== this.area.y) this.emit('move');
    if (before.width !== this.area.width || before.height !== this.area.height) this.emit('resize');
  }

  setMinimumSize(width: number, height: number): void {
    this.minimumSize = { width, height };
    // Applies the new minimum to the current area, so a window that is too small grows at once and
    // emits `resize`.
    this.setBounds(this.area);
  }

  setResizable(resizable: boolean): void {
    this.isResizable = resizable;
  }

  setMaximizable(maximizable: boolean): void {
    this.isMaximizable = maximizable;
    // Also ends a maximized state, whereas `setFullScreenable` leaves the current state as it is.
    if (!maximizable) this.state.large = false;
  }

  setFullScreenable(fullScreenable: boolean): void {
    this.isFullScreenable = fullScreenable;
  }

  addView(session: ShellSession): FakeView {
    const view = new FakeView(session);
    this.views.push(view);
    return view;
  }
}

export class FakeWindows implements ShellWindows {
  readonly interfaceUrl = 'https://app.localhost/';
  /** All windows that have been created, including closed ones. */
  readonly created: FakeWindow[] = [];
  interfaceSource: InterfaceSource | null = null;

  constructor(
    private readonly sessions: FakeSessions,
    private readonly onAllClosed: () => void,
  ) {}

  create(options: WindowOptions): FakeWindow {
    const window = new FakeWindow(options, this.sessions);
    this.created.push(window);
    window.on('closed', () => {
      // Closed windows stay in `created`, so their state is checked rather than the length of the
      // list. Of two windows, only the second to close triggers the callback.
      if (this.created.every((each) => each.isDestroyed())) this.onAllClosed();
    });
    return window;
  }

  fromContents(contentsId: number): FakeWindow | undefined {
    // Finds the window by its own page or by a guest inside it. Destroyed windows are searched
    // too.
    return this.created.find(
      ({ contents }) =>
        contents.id === contentsId || contents.guests.some(({ id }) => id === contentsId),
    );
  }

  serveInterface(source: InterfaceSource): void {
    this.interfaceSource = source;
  }
}
