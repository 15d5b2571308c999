/** What travels between a window's page and the main process. */
import { event } from '../shared/channels/channel';
import type { PackedValue } from './carried-values';

/** A value with its byte arrays: short ones as Base64, long ones under a number on the byte road. */
export interface CarriedValue extends PackedValue {
  attachments?: (string | number)[];
}

export interface PageSizes {
  width: number;
  height: number;
  /** What can be used of the screen that shows the window, or of the one next to it. */
  screen: { x: number; y: number; width: number; height: number };
}

/** What the page's surroundings tell the shell; no script of the document can say it. */
export type PageNotice =
  | { name: 'focus'; isFocused: boolean }
  | { name: 'sizes'; sizes: PageSizes }
  /** Whether the window's page can be seen: not so a minimized one. */
  | { name: 'visibility'; isVisible: boolean }
  | { name: 'new-window'; url: string; disposition: 'foreground-tab' | 'background-tab' | 'other' }
  /** A way out of the page that makes no request, and was held back. */
  | { name: 'navigation'; url: string }
  /** Told, and not held back. */
  | { name: 'key'; key: PageKey }
  /** The user chose it in a menu; no script of the page can read the clipboard as a paste does. */
  | { name: 'paste' }
  | { name: 'refused'; reason: string };

export type PageFrame =
  | { kind: 'request'; id: number; channel: string; args: CarriedValue }
  | { kind: 'message'; channel: string; args: CarriedValue }
  | { kind: 'notice'; notice: PageNotice };

export type MainFrame =
  | { kind: 'answer'; id: number; value: CarriedValue }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; args: CarriedValue };

/** A dialog has come in front of the page's window, or has gone. */
export const DIALOG_IN_FRONT = event<boolean>('shell:dialog-in-front');

/** What the shell's wrapper hands to the page scripts inside it. */
export interface PageLink<Endpoint = unknown> {
  send(frame: string): void;
  /** Where the main process listens for bytes, with the key of this window in it. */
  road: string;
  /** The window's picture, as a data address. */
  icon: string | null;
  /** Gives the scripts that follow their endpoint. */
  provide(endpoint: Endpoint): void;
}

/** The stream to which the channels move once it is open, and the last word on the road before. */
export const CHANNEL_STREAM = 'channels';
export const MOVE = 'move ';

/** Shorter byte arrays are quicker inside the message than on a road of their own. */
export const LONGEST_INLINE_BYTES = 32 * 1024;

/** Keys that may be shortcuts; plain typing never waits for the main process. */
export interface PageKey {
  key: string;
  code: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  isAutoRepeat: boolean;
}
