/** The messages between the page of an application window and the main process. */
import { createEventChannel } from '../shared/channels/channel';
import type { JsonPart } from './value-serialization';

/**
 * A packed value and its byte arrays, in the form in which they are sent. `attachments` has one entry for each byte
 * array: short ones as Base64, and for longer ones the ID of the HTTP request that transfers them.
 */
export interface TransferredValue extends JsonPart {
  attachments?: (string | number)[];
}

export interface PageSizes {
  width: number;
  height: number;
  /** The part of the window's screen that is available to windows, without taskbars for example. */
  screen: { x: number; y: number; width: number; height: number };
}

/** A notification from the shell's own script in the page. The document's scripts can't send it. */
export type PageNotice =
  | { name: 'focus'; isFocused: boolean }
  | { name: 'sizes'; sizes: PageSizes }
  /** Whether the page is visible, which it isn't while the window is minimized. */
  | { name: 'visibility'; isVisible: boolean }
  | { name: 'new-window'; url: string; disposition: 'foreground-tab' | 'background-tab' | 'other' }
  /**
   * The page tried to navigate to a URL that isn't an HTTP URL. The application's own script in the page has canceled
   * the navigation, and the main process decides whether to load the URL.
   */
  | { name: 'navigation'; url: string }
  /** The user pressed a key that may be a shortcut. The page receives it in any case. */
  | { name: 'key'; key: PageKey }
  /**
   * The user chose "Paste" in the edit menu. The main process pastes, since scripts in the page can't read everything
   * that the clipboard contains.
   */
  | { name: 'paste' }
  | { name: 'refused'; reason: string };

export type MessageFromPage =
  | { kind: 'request'; id: number; channel: string; args: TransferredValue }
  | { kind: 'message'; channel: string; args: TransferredValue }
  | { kind: 'notice'; notice: PageNotice };

export type MessageToPage =
  | { kind: 'answer'; id: number; value: TransferredValue }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; args: TransferredValue };

/** Tells a window's page whether a dialog is open in front of it. */
export const DIALOG_IN_FRONT = createEventChannel<boolean>('shell:dialog-in-front');

/** What the shell provides to the scripts that it injects into the page of a window. */
export interface PageLink<Endpoint = unknown> {
  send(frame: string): void;
  /**
   * The URL of the local server for data exchange between the page and the main process. Keep it private: it contains a
   * secret key.
   */
  road: string;
  /** The window's icon, as a data URL. */
  icon: string | null;
  /** Sets the variable `shellEndpoint`, through which the application's scripts reach the main process. */
  provide(endpoint: Endpoint): void;
}

/**
 * The name of the WebSocket stream that carries the messages. Until it is open, messages use the slower debugging
 * connection.
 */
export const CHANNEL_STREAM = 'channels';
export const LAST_MESSAGE_PREFIX = 'move ';

/** The maximum size of byte arrays inside a message. Longer ones are transferred separately, which is faster. */
export const MAX_INLINE_BYTES = 32 * 1024;

/**
 * A pressed key that may be a shortcut. Other keys aren't reported, so typing never waits for the main
 * process.
 */
export interface PageKey {
  key: string;
  code: string;
  keyCode: number;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  isAutoRepeat: boolean;
}
