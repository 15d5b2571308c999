/**
 * The messages between a guest element in the window's page, the main process, and the guest script, which
 * runs inside the guest page.
 */
import type { WebviewRequest } from './contents';

/** The bits for modifier keys in the browser's debugging protocol. */
export const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 };

export interface ElementLayout {
  width: number;
  height: number;
  /** The number of physical screen pixels per CSS pixel. */
  scale: number;
  isShown: boolean;
}

export interface PointerMessage {
  type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
  x: number;
  y: number;
  button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
  /** The mouse buttons that are pressed, one bit each. */
  buttons: number;
  clickCount: number;
  modifiers: number;
  deltaX: number;
  deltaY: number;
}

/**
 * Files that the user drags over the page. `files` has their paths when they are dropped, and is empty
 * before.
 */
export interface DragMessage {
  type: 'dragEnter' | 'dragOver' | 'dragCancel' | 'drop';
  x: number;
  y: number;
  files: string[];
}

export interface KeyMessage {
  isDown: boolean;
  key: string;
  code: string;
  keyCode: number;
  location: number;
  modifiers: number;
  isRepeat: boolean;
}

/** The text that the last key press has produced. */
export interface CharacterMessage extends Pick<KeyMessage, 'key' | 'code' | 'modifiers'> {
  text: string;
}

/** The mouse cursor, and the tooltip of the element under it. */
export interface CursorAndTooltip {
  cursor: string;
  title: string;
}

export interface CopiedContent {
  text: string;
  html: string;
}

export type MessageFromGuestElement =
  | ({ kind: 'attach' } & WebviewRequest)
  /**
   * Asks the main process to display an existing overlay view in this guest element. Overlay views are pages on top of
   * the window's own page.
   */
  | { kind: 'show-view'; view: number }
  | { kind: 'layout'; layout: ElementLayout }
  | { kind: 'pointer'; pointer: PointerMessage }
  | { kind: 'drag'; drag: DragMessage }
  | { kind: 'key'; key: KeyMessage }
  | { kind: 'character'; character: CharacterMessage }
  /** Text that an input method is still composing. */
  | { kind: 'compose'; text: string }
  | { kind: 'insert'; text: string }
  | { kind: 'paste'; content: CopiedContent }
  /** The guest element has finished drawing a picture of the page, so the next one can be sent. */
  | { kind: 'drawn' }
  /** The option that the user chose in a list, or null if the list was closed without a choice. */
  | { kind: 'choose'; index: number | null }
  /** The value that the user chose for a date, time or color field. */
  | { kind: 'enter'; value: string }
  | { kind: 'answer-dialog'; accept: boolean; text: string; silence: boolean };

export interface SelectOption {
  index: number;
  label: string;
  group: string | null;
  isDisabled: boolean;
}

/**
 * A list of options that has to be shown for a select box or text field. Position and size are in the guest
 * page's coordinates.
 */
export interface SelectBox {
  left: number;
  top: number;
  width: number;
  height: number;
  fontSize: number;
  selected: number;
  /** Whether the user can enter any text. If so, the options are only suggestions. */
  isTypedIn?: boolean;
  options: SelectOption[];
}

/**
 * A date, time or color field whose picker has to be shown. Position and size are in the guest page's
 * coordinates.
 */
export interface PickerField {
  left: number;
  top: number;
  width: number;
  height: number;
  /** The type of the input element, such as "date" or "color". */
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
}

export interface PageDialog {
  /** The type of the dialog. "beforeunload" asks the user to confirm leaving the page. */
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  message: string;
  defaultText: string;
  /** Whether the page has opened dialogs before. If so, the user can block further ones. */
  isRepeated: boolean;
  /** Whether the dialog takes the keyboard focus even if the focus is currently outside the page. */
  takesKeyboard: boolean;
}

/**
 * A message from the main process to a guest element. The pictures of the page are sent as binary data over
 * the same connection.
 */
export type MessageToGuestElement =
  | { kind: 'attached'; contentsId: number }
  | { kind: 'refused' }
  | { kind: 'document-ready' }
  | { kind: 'process-gone'; reason: string }
  | { kind: 'message'; channel: string; args: unknown[] }
  | { kind: 'title'; title: string }
  | ({ kind: 'cursor' } & CursorAndTooltip)
  | { kind: 'copied'; content: CopiedContent }
  | { kind: 'marked'; text: string }
  | { kind: 'select-box'; box: SelectBox | null; drawingScale: number }
  | { kind: 'value-box'; box: PickerField | null; drawingScale: number }
  | { kind: 'dialog'; dialog: PageDialog | null };

/** A message that tells the window's page where to show an overlay view, or to remove it. */
export type OverlayViewMessage =
  | {
      kind: 'place';
      view: number;
      bounds: { x: number; y: number; width: number; height: number };
      isVisible: boolean;
    }
  | { kind: 'remove'; view: number };

export const RECORDING_REQUESTED = 'shell-recording-wanted';
export const PRINTING_REQUESTED = 'shell-printing-wanted';

/**
 * Returns whether the browser would ask the user before opening this address in another program. Guest pages must not
 * open such addresses, because the question would appear in an invisible window and block all further input.
 */
export const opensExternalProgram = (url: string): boolean =>
  !/^(https?|about|blob|data|file|mailto):/i.test(url);

/** A message from the guest script to the main process. The page's own scripts can't send it. */
export type MessageFromGuestScript =
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  | { kind: 'message'; channel: string; args: unknown[] }
  /** A message for the window's page, in which the guest page is embedded. */
  | { kind: 'host-message'; channel: string; args: unknown[] }
  | ({ kind: 'cursor' } & CursorAndTooltip)
  /** The page has entered or left full-screen mode. */
  | { kind: 'full-screen' }
  /**
   * The document has entered or left full-screen mode, or has locked or unlocked the mouse pointer. The user can press
   * Escape to leave full-screen mode and to unlock the pointer.
   */
  | { kind: 'holding'; isHolding: boolean }
  /** The page asks for access to the camera or microphone. */
  | { kind: 'recording' }
  | { kind: 'printing' }
  /**
   * The user pressed a key to reload the page. Only embedded frames send this, since they can't reload the
   * page themselves.
   */
  | { kind: 'reload' }
  /** The page tried to open an address in another program. */
  | { kind: 'program' }
  | { kind: 'title'; title: string }
  | { kind: 'favicons'; urls: string[] }
  | { kind: 'copied'; content: CopiedContent }
  | { kind: 'marked'; text: string }
  | { kind: 'select-box'; box: SelectBox | null }
  | { kind: 'value-box'; box: PickerField };

/** A message from the main process to the guest script. */
export type MessageToGuestScript =
  | { kind: 'event'; channel: string; args: unknown[] }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'choose'; index: number | null }
  | { kind: 'enter'; value: string }
  /** The document has to leave full-screen mode and unlock the mouse pointer. */
  | { kind: 'let-go' }
  /** Puts this content into the clipboard of the guest page's browser, so that it can be pasted. */
  | { kind: 'fill-clipboard'; content: CopiedContent };

export type SynchronousAnswer = { value: unknown } | { error: string };

/** Connects the scripts that run in a guest page with the main process. */
export interface GuestLink<Endpoint = unknown> {
  send(text: string): void;
  /** Sends a question to the main process, and blocks the page until the answer has arrived. */
  ask(text: string): string;
  provide(endpoint: Endpoint): void;
}

/** The name of the global function through which the guest script receives messages from the main process. */
export const GUEST_RECEIVER = '__receiveFromShell';
