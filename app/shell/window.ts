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
  /** Whether to open the window maximized. When the user restores it, it gets the size from the window's options. */
  isMaximized?: boolean;
}

/**
 * A script that runs in the main frame of every guest page, before the page's own scripts and inaccessible to
 * them.
 */
export interface GuestScript {
  path: string;
  /**
   * The number of the isolated world in which the script runs. `evaluateIsolated` can run scripts in the same
   * one.
   */
  world: number;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  /**
   * The window's last position. If the screen at this position is no longer connected, the window is moved into view.
   */
  place?: WindowPosition | null;
  minimumWidth?: number;
  minimumHeight?: number;
  icon?: string;
  background?: string;
  /** The window that this one stays in front of. The parent accepts no input until this window closes. */
  parent?: ShellWindow;
  resizable?: boolean;
  /** The path of a script that runs in the window's main frame for each document, before the document's own scripts. */
  bridgeScript?: string;
  /** Whether the window's page may contain guest elements, which show embedded web pages. */
  allowsGuests?: boolean;
  guestScript?: GuestScript;
}

export type WindowEvents = {
  /** The page has loaded for the first time, so the window can be shown. */
  'ready-to-show': [];
  /**
   * The user or a call of `close()` wants to close the window. If a listener calls `preventDefault()`, it
   * stays open.
   */
  'close-requested': [Preventable];
  closed: [];
  focus: [];
  blur: [];
  show: [];
  resize: [];
  move: [];
};

/** A page that the main process shows on top of a part of the window's page. */
export interface OverlayView {
  load(url: string): Promise<void>;
  setBounds(bounds: Rectangle): void;
  setVisible(visible: boolean): void;
  close(): void;
  onNavigation(rule: (url: string) => boolean): Unsubscribe;
}

/** A window of the application. It is hidden until `show()` is called. */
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
  /** Closes the window like its close button, so that a listener of `close-requested` can prevent it. */
  close(): void;
  /** Closes the window without a `close-requested` event. */
  destroy(): void;
  bounds(): Rectangle;
  setBounds(bounds: Rectangle): void;
  setMinimumSize(width: number, height: number): void;
  setResizable(resizable: boolean): void;
  setMaximizable(maximizable: boolean): void;
  setFullScreenable(fullScreenable: boolean): void;
  /**
   * Shows another page on top of the window's page. The other page can't call the main process, and the rules of its
   * session decide what it may load.
   */
  addView(session: ShellSession): OverlayView;
}

/** The files of the user interface. They are served from a fixed origin that the browser treats as secure. */
export interface InterfaceSource {
  /** The folder with the built files. For documents at unknown paths, `index.html` is served. */
  folder: string;
  /** The content security policy that is sent with every HTML document. */
  contentSecurityPolicy?: string;
  /**
   * Scripts that the main process generates on each request. The keys are their paths, such as
   * "/settings.js".
   */
  scripts?: Record<string, () => string>;
}

export interface ShellWindows {
  create(options: WindowOptions): ShellWindow;
  /** Returns the window that shows the page with this ID, either as its own page or as a guest page. */
  fromContents(contentsId: number): ShellWindow | undefined;
  serveInterface(source: InterfaceSource): void;
  /** The URL at which the user interface is served. */
  readonly interfaceUrl: string;
}
