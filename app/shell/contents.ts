import type { EventChannel } from '../shared/channels/channel';
import type { Emits, Preventable } from './events';
import type { ShellImage } from './images';
import type { ShellSession } from './session';

export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  /** The code of the key's Latin letter, even if the keyboard layout produces other characters, such as Cyrillic. */
  keyCode: number;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  isAutoRepeat: boolean;
}

/**
 * Mouse or keyboard input of the user for a guest page. `kind` is, for example, "mouseDown" or "mouseWheel".
 */
export interface GuestInput {
  kind: string;
}

export interface LoadFailure {
  /** The browser's network error code. -3 means that another navigation has aborted the load. */
  code: number;
  /** The name of the error code, such as "ERR_NAME_NOT_RESOLVED". */
  description: string;
  url: string;
  isMainFrame: boolean;
}

export interface ConsoleMessage {
  /** The severity: 0 is verbose, 1 info, 2 warning and 3 error. */
  level: 0 | 1 | 2 | 3;
  text: string;
  line: number;
  source: string;
}

export interface NewWindowRequest {
  url: string;
  disposition: 'foreground-tab' | 'background-tab' | 'other';
  /** Whether the page submits a form with POST to the new window. */
  hasPostBody: boolean;
}

/** The events of every page, both of application windows and of guest pages. */
export type ContentsEvents = {
  'will-navigate': [Preventable, url: string];
  'navigation-started': [{ url: string; isMainFrame: boolean; isSameDocument: boolean }];
  navigated: [{ url: string; isSameDocument: boolean }];
  'document-ready': [];
  'loading-started': [];
  'loading-stopped': [];
  'load-finished': [];
  'load-failed': [LoadFailure];
  /** The page's process has ended. `reason` is "clean-exit" if it ended normally. */
  'process-gone': [{ reason: string; exitCode: number }];
  /**
   * The user pressed or released a key that the page hasn't received yet. In application windows, this is only reported
   * for keys that may be shortcuts: Escape, function keys, and keys with Control, Command or Alt.
   */
  'key-input': [Preventable, KeyInput];
  'console-message': [ConsoleMessage];
  unresponsive: [];
  'title-changed': [title: string];
  'developer-tools-opened': [];
  destroyed: [];
};

export interface EvaluateOptions {
  /** Whether to run the script as if the user had just clicked in the page, which some browser functions require. */
  userGesture?: boolean;
}

interface Contents {
  /** Sends an event to the page. Returns false if the page has no document that can receive it. */
  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean;
  readonly id: number;
  url(): string;
  title(): string;
  isDestroyed(): boolean;
  /** Returns whether the main frame has a document that can receive events. */
  isAlive(): boolean;
  isLoading(): boolean;
  isLoadingMainFrame(): boolean;
  /**
   * Resolves when the page has loaded. If that fails, rejects with an error such as "ERR_NAME_NOT_RESOLVED
   * (-105)".
   */
  load(url: string): Promise<void>;
  reload(): void;
  evaluate<Result>(script: string, options?: EvaluateOptions): Promise<Result>;
  capture(): Promise<ShellImage>;
  openDeveloperTools(): void;
  /**
   * Sets the handler for new windows that the page tries to open. The windows are always blocked, but the handler can
   * open the address elsewhere.
   */
  onNewWindow(handler: (request: NewWindowRequest) => void): void;
}

/** The attributes of a guest element that a page has added to its document. */
export interface WebviewRequest {
  source: string;
  partition: string;
  allowsPopups: boolean;
}

export type PageEvents = ContentsEvents & {
  /**
   * The page has added a guest element. If a listener calls `preventDefault()`, the element gets no guest
   * page.
   */
  'guest-requested': [Preventable, WebviewRequest];
  'guest-attached': [GuestContents];
};

/** A page of one of the application's own windows. */
export interface PageContents extends Contents, Emits<PageEvents> {
  readonly kind: 'page';
}

export interface MouseInput {
  type: 'mouseMove' | 'mouseDown' | 'mouseUp' | 'mouseWheel';
  x: number;
  y: number;
  button?: 'left' | 'middle' | 'right';
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
}

export interface KeyboardInput {
  type: 'keyDown' | 'keyUp' | 'char';
  /** The name of the key, such as "Up", "Enter" or "A". For the type "char", the text to enter. */
  key: string;
  modifiers?: ('control' | 'shift' | 'alt' | 'meta')[];
}

export interface DeviceEmulation {
  width: number;
  height: number;
  mobile: boolean;
  drawingScale: number;
}

export type DebuggerEvents = {
  message: [method: string, params: Record<string, unknown>, childSession: string | undefined];
  detached: [reason: string];
};

/** A connection to a guest page over the browser's debugging protocol. */
export interface GuestDebugger extends Emits<DebuggerEvents> {
  isAttached(): boolean;
  attach(): Promise<void>;
  detach(): void;
  send(
    method: string,
    params?: Record<string, unknown>,
    childSession?: string,
  ): Promise<Record<string, unknown>>;
}

export type GuestEvents = ContentsEvents & {
  'favicons-changed': [urls: string[]];
  /** A download was blocked, because no rule allows it. */
  'download-refused': [url: string];
  /** The page was denied access to the camera or microphone. */
  'recording-refused': [];
  'printing-refused': [];
  /** The page tried to open an address in another program, which is always blocked. */
  'program-refused': [];
  /** The page asks the user to choose files. The file dialog only opens if the page is visible. */
  'files-wanted': [];
  /** The page has opened a `beforeunload` dialog, so the application must make the page visible. */
  'leave-asked': [];
  /** Emitted when the result of `isStuck()` has changed. */
  'stuck-changed': [];
  /**
   * The user pressed or released a key or mouse button, or turned the wheel. The page hasn't received the
   * input yet.
   */
  input: [GuestInput];
};

/** How to answer when a page asks whether the user really wants to leave it (`beforeunload`). */
export type LeaveAnswer = 'leave' | 'stay' | 'ask-user';

/** A guest page: a live web page inside the window's page, with its own process, storage and permissions. */
export interface GuestContents extends Contents, Emits<GuestEvents> {
  readonly kind: 'guest';
  readonly session: ShellSession;
  /** The page whose document holds the guest element. */
  readonly host: PageContents;
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
  stop(): void;
  /** Runs a script in an isolated world, which shares the page's DOM but not its JavaScript variables. */
  evaluateIsolated<Result>(
    world: number,
    script: string,
    options?: EvaluateOptions,
  ): Promise<Result>;
  /** Sends mouse or keyboard input, which looks to the page like the user's own. */
  sendInput(input: MouseInput | KeyboardInput): Promise<void>;
  insertText(text: string): Promise<void>;
  emulate(emulation: DeviceEmulation | null): Promise<void>;
  /**
   * Returns the text of the dialog that the page has opened, or null. The page is blocked until the dialog is
   * answered.
   */
  getDialogText(): string | null;
  /** Returns whether the page has stopped responding, for example because of an endless loop. */
  isStuck(): boolean;
  /**
   * Sets the handler that answers when a page asks whether the user really wants to leave it. Without a handler, the
   * page can always be left.
   */
  onLeave(handler: () => LeaveAnswer): void;
  /**
   * Closes the page as if the user did, so that it can ask for confirmation. Returns false if it stays open.
   */
  leave(): Promise<boolean>;
  /** Returns whether the last attempt to close or leave the page was canceled. */
  hasStayedOpen(): boolean;
  readonly debugger: GuestDebugger;
}
