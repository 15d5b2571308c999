import type { EventChannel } from '../shared/channels/channel';
import type { Emits, Preventable } from './events';
import type { ShellImage } from './images';
import type { ShellSession } from './session';

export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  isAutoRepeat: boolean;
}

/** All input of a guest before it reaches the page, such as "mouseDown" or "mouseWheel". */
export interface GuestInput {
  kind: string;
}

export interface LoadFailure {
  /** A signed network error number; -3 is a load that another navigation ended. */
  code: number;
  /** Its symbolic name, such as "ERR_NAME_NOT_RESOLVED". */
  description: string;
  url: string;
  isMainFrame: boolean;
}

export interface ConsoleMessage {
  /** 0 verbose, 1 info, 2 warning, 3 error. */
  level: 0 | 1 | 2 | 3;
  text: string;
  line: number;
  source: string;
}

export interface NewWindowRequest {
  url: string;
  disposition: 'foreground-tab' | 'background-tab' | 'other';
  /** The request carries a form's body. */
  hasPostBody: boolean;
}

/** What every page does, the application's and a guest's alike. */
export type ContentsEvents = {
  'will-navigate': [Preventable, url: string];
  'navigation-started': [{ url: string; isMainFrame: boolean; isSameDocument: boolean }];
  navigated: [{ url: string; isSameDocument: boolean }];
  'document-ready': [];
  'loading-started': [];
  'loading-stopped': [];
  'load-finished': [];
  'load-failed': [LoadFailure];
  /** Reason "clean-exit" when the process ended by order. */
  'process-gone': [{ reason: string; exitCode: number }];
  /** A key that may be a shortcut: with Control, Command or Alt, Escape, or a function key. */
  'key-input': [Preventable, KeyInput];
  'console-message': [ConsoleMessage];
  unresponsive: [];
  'title-changed': [title: string];
  'developer-tools-opened': [];
  destroyed: [];
};

export interface EvaluateOptions {
  /** The script counts as the user's own doing. */
  userGesture?: boolean;
}

interface Contents {
  /** False and nothing sent when the page or its main frame is gone. */
  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean;
  readonly id: number;
  url(): string;
  title(): string;
  isDestroyed(): boolean;
  /** The main frame has a document that can receive events. */
  isAlive(): boolean;
  isLoading(): boolean;
  isLoadingMainFrame(): boolean;
  /** Settles when the load ends; fails with "NAME (-105)" when it fails. */
  load(url: string): Promise<void>;
  reload(): void;
  evaluate<Result>(script: string, options?: EvaluateOptions): Promise<Result>;
  capture(): Promise<ShellImage>;
  openDeveloperTools(): void;
  /** New windows are always refused; the handler hears of them and may send them elsewhere. */
  onNewWindow(handler: (request: NewWindowRequest) => void): void;
}

/** What a page asked for when it put a guest element into its document. */
export interface GuestRequest {
  source: string;
  partition: string;
  allowsPopups: boolean;
}

export type PageEvents = ContentsEvents & {
  /** A guest element was added; held back, the guest is not attached. */
  'guest-requested': [Preventable, GuestRequest];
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
  /** A name such as "Up", "Enter", "A", or the text of a character event. */
  key: string;
  modifiers?: ('control' | 'shift' | 'alt' | 'meta')[];
}

export interface DeviceEmulation {
  width: number;
  height: number;
  mobile: boolean;
  /** How large the emulated page is drawn in its pane; 1 is life size. */
  drawingScale: number;
}

export type DebuggerEvents = {
  message: [method: string, params: Record<string, unknown>, childSession: string | undefined];
  detached: [reason: string];
};

/** A debugging session of one guest. */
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
  /** The page wanted to save a file, which no rule admits. */
  'download-refused': [url: string];
  /** The page wanted to see or hear its user. */
  'recording-refused': [];
  'printing-refused': [];
  /** The page wanted another program to open an address. */
  'program-refused': [];
  /** The page wants files. Nobody is asked for them while nobody sees it. */
  'files-wanted': [];
  /** The page asks its user before it is left: he has to see it. */
  'leave-asked': [];
  /** The page has answered nothing for a while, or does so again: see `isStuck`. */
  'stuck-changed': [];
  /** Every press, wheel turn and key, before the page sees it. */
  input: [GuestInput];
};

/** What becomes of a page that asks before it is left. */
export type LeaveAnswer = 'leave' | 'stay' | 'ask-user';

/** A page that the window shows inside its own, apart in process, storage and rights. */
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
  /** Runs in a world of its own that shares only the document with the page. */
  evaluateIsolated<Result>(
    world: number,
    script: string,
    options?: EvaluateOptions,
  ): Promise<Result>;
  /** The page sees these as the user's own input. */
  sendInput(input: MouseInput | KeyboardInput): Promise<void>;
  insertText(text: string): Promise<void>;
  emulate(emulation: DeviceEmulation | null): Promise<void>;
  /** What the page asks its user in a dialog, for whose answer all of it waits; null without one. */
  openQuestion(): string | null;
  /** The page answers nothing any more, as one that loops. */
  isStuck(): boolean;
  /** Asked whenever a page wants to be sure that it may be left. Without a handler it is. */
  onLeave(handler: () => LeaveAnswer): void;
  /** Closes the page itself, as its user would. False where it stays. */
  leave(): Promise<boolean>;
  /** The last load has come to nothing: the page before it stays. */
  hasStayed(): boolean;
  readonly debugger: GuestDebugger;
}
