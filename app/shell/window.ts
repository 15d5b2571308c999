import type { PageContents } from './contents';
import type { Emits, Preventable, Unsubscribe } from './events';
import type { ShellSession } from './session';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowPosition {
  x: number;
  y: number;
  /** It fills the screen until its user gives it the size of the options again. */
  isMaximized?: boolean;
}

/** Runs in each top document of a guest, before the page's scripts and out of their reach. */
export interface GuestScript {
  path: string;
  /** The isolated world that it shares with `evaluateIsolated`. */
  world: number;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  /** Where it was before; on the nearest screen if that one is gone. */
  place?: WindowPosition | null;
  minimumWidth?: number;
  minimumHeight?: number;
  icon?: string;
  background?: string;
  /** Stays in front of this window and takes its input until it closes. */
  parent?: ShellWindow;
  resizable?: boolean;
  /** The path of the script that runs before the scripts of every document in the top frame. */
  bridgeScript?: string;
  /** The page may hold guest elements. */
  allowsGuests?: boolean;
  guestScript?: GuestScript;
}

export type WindowEvents = {
  /** The first picture can be shown. */
  'ready-to-show': [];
  /** The user or `close()` wants the window gone; held back, it stays. */
  'close-requested': [Preventable];
  closed: [];
  focus: [];
  blur: [];
  show: [];
  resize: [];
  move: [];
};

/** A page of the main process's own that lies over part of the window. */
export interface OverlayView {
  load(url: string): Promise<void>;
  setBounds(bounds: Rectangle): void;
  setVisible(visible: boolean): void;
  close(): void;
  onNavigation(rule: (url: string) => boolean): Unsubscribe;
}

/** Created hidden; `show()` makes it visible. */
export interface ShellWindow extends Emits<WindowEvents> {
  readonly id: number;
  readonly contents: PageContents;
  isDestroyed(): boolean;
  show(): void;
  focus(): void;
  isFocused(): boolean;
  isVisible(): boolean;
  minimize(): void;
  isMinimized(): boolean;
  restore(): void;
  maximize(): void;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  setFullScreen(fullScreen: boolean): void;
  /** Asks, as the window's own close button does. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  bounds(): Rectangle;
  setBounds(bounds: Rectangle): void;
  setMinimumSize(width: number, height: number): void;
  setResizable(resizable: boolean): void;
  setMaximizable(maximizable: boolean): void;
  setFullScreenable(fullScreenable: boolean): void;
  /** An isolated, sandboxed page without a bridge; its session decides what it may reach. */
  addView(session: ShellSession): OverlayView;
}

/** The interface's own files, answered under one fixed and secure origin. */
export interface InterfaceSource {
  /** The built pages; unknown paths answer `index.html`. */
  folder: string;
  /** Sent with every document. */
  contentSecurityPolicy?: string;
  /** Scripts answered by the main process at fixed paths, such as "/settings.js". */
  scripts?: Record<string, () => string>;
}

export interface ShellWindows {
  create(options: WindowOptions): ShellWindow;
  /** The window whose page this is, or whose page holds this guest. */
  fromContents(contentsId: number): ShellWindow | undefined;
  serveInterface(source: InterfaceSource): void;
  /** The address at which the served interface opens. */
  readonly interfaceUrl: string;
}
