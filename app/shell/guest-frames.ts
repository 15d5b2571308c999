/** What travels on the road between a guest element and the guest that it shows. */
import type { GuestRequest } from './contents';

/** A bit each, as the browser counts them. */
export const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 };

export interface ElementLayout {
  width: number;
  height: number;
  /** How many pixels of the screen lie in one of the page. */
  scale: number;
  /** Somebody can see the element; otherwise no pictures are sent. */
  isShown: boolean;
}

export interface PointerFrame {
  type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel';
  x: number;
  y: number;
  button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
  /** The buttons that are down, one bit each. */
  buttons: number;
  clickCount: number;
  modifiers: number;
  deltaX: number;
  deltaY: number;
}

/** Files that the user drags over the page; only when he drops them it is known which. */
export interface DragFrame {
  type: 'dragEnter' | 'dragOver' | 'dragCancel' | 'drop';
  x: number;
  y: number;
  files: string[];
}

export interface KeyFrame {
  isDown: boolean;
  key: string;
  code: string;
  keyCode: number;
  location: number;
  modifiers: number;
  isRepeat: boolean;
}

/** What the key that was pressed last types. */
export interface CharacterFrame extends Pick<KeyFrame, 'key' | 'code' | 'modifiers'> {
  text: string;
}

/** How the pointer looks, and what the element under it is called. */
export interface UnderPointer {
  cursor: string;
  title: string;
}

export interface CopiedContent {
  text: string;
  html: string;
}

export type ElementFrame =
  | ({ kind: 'attach' } & GuestRequest)
  /** Instead of `attach`: the element belongs to a view of the main process. */
  | { kind: 'show-view'; view: number }
  | { kind: 'layout'; layout: ElementLayout }
  | { kind: 'pointer'; pointer: PointerFrame }
  | { kind: 'drag'; drag: DragFrame }
  | { kind: 'key'; key: KeyFrame }
  | { kind: 'character'; character: CharacterFrame }
  /** Text that an input method is still composing. */
  | { kind: 'compose'; text: string }
  | { kind: 'insert'; text: string }
  | { kind: 'paste'; content: CopiedContent }
  /** The last picture is on the screen. */
  | { kind: 'drawn' }
  /** The user's choice in the list of a select box; null leaves it as it was. */
  | { kind: 'choose'; index: number | null }
  /** The user's choice for a box of a date, a time or a colour. */
  | { kind: 'enter'; value: string }
  | { kind: 'answer-dialog'; accept: boolean; text: string; silence: boolean };

export interface SelectOption {
  index: number;
  label: string;
  group: string | null;
  isDisabled: boolean;
}

/** A select box whose list is to be shown, in the guest page's own coordinates. */
export interface SelectBox {
  left: number;
  top: number;
  width: number;
  height: number;
  fontSize: number;
  selected: number;
  /** Suggestions for a field, in which the user goes on writing. */
  isTypedIn?: boolean;
  options: SelectOption[];
}

/** A box of a date, a time or a colour, whose picker is to be shown. */
export interface ValueBox {
  left: number;
  top: number;
  width: number;
  height: number;
  /** Of an input element, such as "date" or "color". */
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
}

export interface PageDialog {
  /** The last one asks whether the page may be left. */
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
  message: string;
  defaultText: string;
  /** The page has asked before and may be silenced. */
  isRepeated: boolean;
  /** Its user has just caused it in the window, outside of the page. */
  takesKeyboard: boolean;
}

/** Pictures travel beside these as plain bytes. */
export type GuestFrame =
  | { kind: 'attached'; contentsId: number }
  | { kind: 'refused' }
  | { kind: 'document-ready' }
  | { kind: 'process-gone'; reason: string }
  | { kind: 'message'; channel: string; args: unknown[] }
  | { kind: 'title'; title: string }
  | ({ kind: 'cursor' } & UnderPointer)
  | { kind: 'copied'; content: CopiedContent }
  | { kind: 'marked'; text: string }
  | { kind: 'select-box'; box: SelectBox | null; drawingScale: number }
  | { kind: 'value-box'; box: ValueBox | null; drawingScale: number }
  | { kind: 'dialog'; dialog: PageDialog | null };

/** What the shell tells the window's page about the views that lie over it. */
export type ViewsFrame =
  | {
      kind: 'place';
      view: number;
      bounds: { x: number; y: number; width: number; height: number };
      isVisible: boolean;
    }
  | { kind: 'remove'; view: number };

/** The page's own world says by these events what its surroundings can't see: the two share the document. */
export const RECORDING_WANTED = 'shell-recording-wanted';
export const PRINTING_WANTED = 'shell-printing-wanted';

/**
 * Asked whether it may open another program, the browser would wait where nobody sees it, and let no more
 * input through. Mail it hands on without a question.
 */
export const opensProgram = (url: string): boolean =>
  !/^(https?|about|blob|data|file|mailto):/i.test(url);

/** What the guest page's own surroundings say, from a world that the page cannot enter. */
export type GuestNotice =
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  | { kind: 'message'; channel: string; args: unknown[] }
  /** For the page that holds the guest element. */
  | { kind: 'host-message'; channel: string; args: unknown[] }
  | ({ kind: 'cursor' } & UnderPointer)
  /** The page fills its whole browser now, or no longer. */
  | { kind: 'full-screen' }
  /** The document fills the screen or has locked the pointer, which its user can end at any time. */
  | { kind: 'holding'; isHolding: boolean }
  /** The page wants the camera or the microphone. */
  | { kind: 'recording' }
  | { kind: 'printing' }
  /** Pressed in a frame, which can load only itself. */
  | { kind: 'reload' }
  /** The page wants another program to open an address. */
  | { kind: 'program' }
  | { kind: 'title'; title: string }
  | { kind: 'favicons'; urls: string[] }
  | { kind: 'copied'; content: CopiedContent }
  | { kind: 'marked'; text: string }
  | { kind: 'select-box'; box: SelectBox | null }
  | { kind: 'value-box'; box: ValueBox };

/** What the main process tells the guest page's surroundings. */
export type GuestOrder =
  | { kind: 'event'; channel: string; args: unknown[] }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'choose'; index: number | null }
  | { kind: 'enter'; value: string }
  /** The document shall leave the full screen, and the pointer to its user. */
  | { kind: 'let-go' }
  /** The next copy in the page takes this instead of its selection. */
  | { kind: 'fill-clipboard'; content: CopiedContent };

export type SynchronousAnswer = { value: unknown } | { error: string };

/** What the shell's wrapper hands to the scripts inside it. */
export interface GuestLink<Endpoint = unknown> {
  send(text: string): void;
  /** Opens a question that stops the page until the main process has answered. */
  ask(text: string): string;
  provide(endpoint: Endpoint): void;
}

/** The main process calls this function of the guest script's world. */
export const GUEST_RECEIVER = '__receiveFromShell';
