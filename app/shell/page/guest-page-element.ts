/*
 * Shows a guest page as pictures on a canvas and returns the user's input over a WebSocket that
 * lives as long as the element stays in the document. On the stream, text frames go to `receive`
 * and binary ones to `show`, which confirms them with `drawn`. The mouse, drop, typing, list,
 * picker and dialog helpers all answer through `send`, which also keeps track of typed text.
 * Keyboard events arrive from outside through `forwardEvent` and reach the page only while the
 * invisible text field has the focus.
 */
import type { GuestElementEvents, GuestElementProperties } from '../../shared/guest-element';
import type {
  CopiedContent,
  MessageFromGuestElement,
  MessageToGuestElement,
  PageDialog,
} from '../guest-messages';
import { GuestCanvas } from './guest-canvas';
import { GuestDialog } from './guest-dialog';
import { forwardFileDropsToGuestPage } from './guest-drop';
import { createTypingForwarder } from './guest-keyboard';
import { isKeyHandledByGuestPage } from './guest-keys';
import { watchElementLayout } from './guest-layout';
import { forwardMouseEventsToGuestPage } from './guest-pointer';
import { GuestSelectList } from './guest-select-list';
import { GuestValuePicker } from './guest-value-picker';
import type { MainProcessConnection } from './transport';

/**
 * The canvas inherits `visibility` and has a 1 ms transition because `watchElementLayout` uses it
 * as its probe. Without the transition, no `transitionend` would report that the element was
 * hidden or shown this way.
 */
const STYLE = `
  :host {
    display: block; position: relative; background: Canvas;
    /* A press where nothing can be marked ends what is marked in the window, and with it the field's input method. */
    user-select: text;
  }
  /* Clipped: what is only hidden scrolls to the field that is typed in. */
  .view { position: absolute; inset: 0; overflow: clip; }
  canvas { display: block; visibility: inherit; transition: visibility 1ms; }
  textarea {
    position: absolute; top: 0; left: 0; width: 1px; height: 1em; padding: 0; border: 0; opacity: 0;
    resize: none; pointer-events: none; white-space: pre;
  }
  .picker { position: fixed; padding: 0; border: 0; opacity: 0; pointer-events: none; }
  .list {
    position: fixed; inset: auto; margin: 0; padding: 4px; box-sizing: border-box;
    max-height: min(400px, 90vh); overflow: auto; border: 1px solid GrayText; border-radius: 6px;
    background: Field; color: FieldText; font-family: system-ui; cursor: default;
    box-shadow: 0 4px 16px rgb(0 0 0 / 25%);
  }
  .group { padding: 3px 8px; font-weight: 600; }
  .option { padding: 3px 8px; border-radius: 4px; white-space: pre; }
  .option.grouped { padding-left: 20px; }
  .option[aria-selected] { background: SelectedItem; color: SelectedItemText; }
  .option[aria-disabled="true"] { color: GrayText; }
  .dialog {
    position: absolute; inset: 24px 16px auto; margin: auto; max-width: 420px; padding: 16px;
    box-sizing: border-box; border: 1px solid GrayText; border-radius: 10px; background: Canvas;
    color: CanvasText; font: 14px system-ui; box-shadow: 0 8px 32px rgb(0 0 0 / 35%);
  }
  .dialog[hidden] { display: none; }
  .dialog p { margin: 0 0 12px; max-height: 50vh; overflow: auto; white-space: pre-wrap; }
  .dialog > input { width: 100%; box-sizing: border-box; margin-bottom: 12px; }
  .dialog label { display: flex; gap: 6px; margin-bottom: 12px; }
  .dialog div { display: flex; justify-content: flex-end; gap: 8px; }
`;

async function copyToClipboard({ text, html }: CopiedContent): Promise<void> {
  const item: Record<string, Blob> = { 'text/plain': new Blob([text], { type: 'text/plain' }) };
  if (html) item['text/html'] = new Blob([html], { type: 'text/html' });
  await navigator.clipboard.write([new ClipboardItem(item)]);
}

/** A custom element that displays rendered images of a guest page and forwards the user's input to the page. */
export abstract class GuestPageElement extends HTMLElement implements GuestElementProperties {
  static readonly observedAttributes = ['inert'];
  /**
   * From outside, the focus and the event targets inside a closed shadow tree appear as the
   * element itself, so the methods ask `root.activeElement` which part has the focus.
   */
  private readonly root = this.attachShadow({ mode: 'closed', delegatesFocus: true });
  private readonly internals = this.attachInternals();
  private readonly canvas = new GuestCanvas();
  private readonly field = document.createElement('textarea');
  private readonly list: GuestSelectList;
  private readonly picker: GuestValuePicker;
  private readonly dialog: GuestDialog;
  private readonly takeTyping: (event: Event) => void;
  private stream: WebSocket | null = null;
  /**
   * Messages sent while the stream is still connecting, in order. They go out when it opens.
   */
  private waiting: MessageFromGuestElement[] = [];
  /**
   * Null before the main process confirms the attachment, and again after the element is removed.
   */
  private attachedId: number | null = null;
  private typedText = '';
  /**
   * Keeps the close of a refused stream from being told as a failed launch.
   */
  private isRefused = false;
  /**
   * True while a dialog that asked for the keyboard waits for the element to stop being inert.
   */
  private isDialogFocusPending = false;
  private stopWatching = () => {};
  /**
   * Aborting it removes the listeners of a `mark` call that still waits for the mouse.
   */
  private pendingSelection = new AbortController();

  constructor() {
    super();
    const style = new CSSStyleSheet();
    style.replaceSync(STYLE);
    this.root.adoptedStyleSheets = [style];
    const send = (frame: MessageFromGuestElement) => this.send(frame);
    this.list = new GuestSelectList((index) => send({ kind: 'choose', index }));
    this.picker = new GuestValuePicker((value) => send({ kind: 'enter', value }));
    // The dialog has closed itself before it calls this. Otherwise, the field's `focus` listener
    // would send the focus straight back into the dialog.
    this.dialog = new GuestDialog((accept, text, silence) => {
      send({ kind: 'answer-dialog', accept, text, silence });
      this.field.focus({ preventScroll: true });
    });
    // The list, the picker and the dialog are siblings of `view`, not children, so a press on them
    // doesn't reach its `mousedown` listener, which would dismiss the list and move the focus to
    // the field.
    const view = document.createElement('div');
    view.className = 'view';
    view.append(this.canvas.element, this.field);
    this.root.append(view, this.list.element, this.picker.element, this.dialog.element);

    view.addEventListener('mousedown', ({ offsetX, offsetY }) => {
      this.list.dismiss();
      // Moves the invisible text field to the click, because input methods open their window next to the field.
      this.field.style.translate = `${offsetX}px ${offsetY}px`;
      this.field.focus({ preventScroll: true });
    });
    forwardMouseEventsToGuestPage(view, send);
    forwardFileDropsToGuestPage(view, send);
    this.takeTyping = createTypingForwarder(this.field, send);
    this.field.addEventListener('blur', () => this.list.dismiss());
    // Moves the focus to the page's dialog, if one is open, because the page accepts no keys until the dialog is
    // closed.
    this.field.addEventListener('focus', () => this.dialog.focus());
    this.setAccessibleName('');
  }

  /**
   * Subclasses set this field only after the constructor of this class has finished, so the
   * constructor can't use it. The first use is in `connectedCallback`.
   */
  protected abstract readonly endpoint: MainProcessConnection;
  /** Returns the first message to the main process. The message says which guest page the element shows. */
  protected abstract createFirstMessage(): MessageFromGuestElement;

  get contentsId(): number {
    if (this.attachedId === null) throw new Error('The guest page is not attached yet.');
    return this.attachedId;
  }

  get lastTypedText(): string {
    return this.typedText;
  }

  /**
   * Runs on each insertion, so moving the element within the document closes its stream and opens
   * a new one. The listeners compare their own `stream` with the current one to ignore late events
   * of an earlier connection.
   */
  connectedCallback(): void {
    const stream = this.endpoint.openStream('guest');
    this.stream = stream;
    // Replaces the queue, so that the subclass's message precedes everything else on the new
    // stream.
    this.waiting = [this.createFirstMessage()];
    stream.addEventListener('open', () => {
      for (const frame of this.waiting.splice(0)) this.send(frame);
    });
    stream.addEventListener('close', () => {
      // After a removal, `this.stream` is already null or a newer stream when the old one reports
      // its close, so only an unexpected close before the attachment counts as a failed launch.
      if (stream === this.stream && this.attachedId === null && !this.isRefused) {
        this.tell('guest-process-gone', { reason: 'launch-failed' });
      }
    });
    stream.addEventListener('message', ({ data }) => {
      if (stream !== this.stream) return;
      if (typeof data === 'string') this.receive(JSON.parse(data) as MessageToGuestElement);
      else void this.show(data as ArrayBuffer);
    });
    // Must come after the stream and the queue are set, because the watcher can report a first
    // layout during this call. That report has `isShown` false, since the intersection observer
    // hasn't answered yet.
    this.stopWatching = watchElementLayout(this, this.canvas.element, (layout) => {
      this.canvas.fit();
      this.send({ kind: 'layout', layout });
    });
  }

  /**
   * `inert` is the only observed attribute. When it is removed, a dialog that had to wait gets the
   * focus, once.
   */
  attributeChangedCallback(): void {
    if (this.inert || !this.isDialogFocusPending) return;
    this.isDialogFocusPending = false;
    this.dialog.focus();
  }

  disconnectedCallback(): void {
    this.stopWatching();
    this.stream?.close();
    this.stream = null;
    this.attachedId = null;
    this.list.close();
    this.picker.close();
    this.dialog.close();
  }

  /**
   * Forwards a keyboard or clipboard event to the guest page. Returns false if the window's page should
   * handle the event.
   */
  forwardEvent(event: Event): boolean {
    // While the focus is in the dialog, this returns false, so the event continues to the dialog's
    // own fields and handlers.
    if (this.root.activeElement !== this.field) return false;
    // If the guest page doesn't handle a key, lets the window's page handle it. F6 is such a key, because it moves the
    // focus out of the guest page.
    if (event instanceof KeyboardEvent && (event.key === 'F6' || !isKeyHandledByGuestPage(event)))
      return false;
    if (event instanceof KeyboardEvent && this.list.handlesKey(event)) this.list.handleKey(event);
    else this.takeTyping(event);
    return true;
  }

  /**
   * Sends `drawn` even if drawing fails, so a bad picture doesn't leave the main process without
   * an answer.
   */
  private async show(picture: ArrayBuffer): Promise<void> {
    try {
      await this.canvas.show(picture);
    } finally {
      this.send({ kind: 'drawn' });
    }
  }

  /**
   * Collects what was entered, not what the page's field contains: typing `a` and `b` and pasting
   * `cd` gives `abcd`, Backspace leaves that as it is, and Tab or a mouse press empties it. Text
   * from an input method counts when it is inserted, not while it is being composed.
   */
  private recordTypedText(frame: MessageFromGuestElement): void {
    const isClick = frame.kind === 'pointer' && frame.pointer.type === 'mousePressed';
    const isEnd = frame.kind === 'key' && frame.key.isDown && /^(Enter|Tab)$/.test(frame.key.key);
    if (isClick || isEnd) this.typedText = '';
    else if (frame.kind === 'character') this.typedText += frame.character.text;
    else if (frame.kind === 'insert') this.typedText += frame.text;
    else if (frame.kind === 'paste') this.typedText += frame.content.text;
  }

  /**
   * Drops the message if there is no stream or if it is closing or closed.
   */
  private send(frame: MessageFromGuestElement): void {
    this.recordTypedText(frame);
    if (this.stream?.readyState === WebSocket.OPEN) this.stream.send(JSON.stringify(frame));
    else if (this.stream?.readyState === WebSocket.CONNECTING) this.waiting.push(frame);
  }

  private receive(frame: MessageToGuestElement): void {
    switch (frame.kind) {
      case 'attached':
        this.attachedId = frame.contentsId;
        this.tell('guest-attached', null);
        break;
      case 'refused':
        this.isRefused = true;
        console.warn('The main process refused to attach a guest page.');
        break;
      case 'document-ready':
        this.tell('guest-document-ready', null);
        break;
      case 'process-gone':
        this.tell('guest-process-gone', { reason: frame.reason });
        break;
      case 'message':
        this.tell('guest-message', { channel: frame.channel, args: frame.args });
        break;
      case 'title':
        this.setAccessibleName(frame.title);
        break;
      case 'cursor':
        this.canvas.element.style.cursor = frame.cursor;
        this.canvas.element.title = frame.title;
        break;
      case 'copied':
        // A guest page may change the clipboard only while it has the keyboard focus.
        if (this.root.activeElement) copyToClipboard(frame.content).catch(console.error);
        break;
      case 'marked':
        this.mark(frame.text);
        break;
      case 'select-box':
        if (frame.box) {
          // Measured at each opening, because the list has a fixed position and thus needs the
          // canvas's current place in the window.
          const pictureBounds = this.canvas.element.getBoundingClientRect();
          this.list.open(frame.box, pictureBounds, frame.drawingScale);
        } else this.list.close();
        break;
      case 'value-box':
        if (frame.box) {
          const pictureBounds = this.canvas.element.getBoundingClientRect();
          this.picker.open(frame.box, pictureBounds, frame.drawingScale);
        } else this.picker.close();
        break;
      case 'dialog':
        this.showDialog(frame.dialog);
        break;
    }
  }

  /**
   * Selects the text, so that the user can paste it with a middle click. Chromium publishes a selection only during
   * user input, so this waits for the next mouse movement.
   */
  private mark(text: string): void {
    const { root, field } = this;
    // A newer text replaces one that still waits for a mouse movement.
    this.pendingSelection.abort();
    this.pendingSelection = new AbortController();
    const { signal } = this.pendingSelection;
    const markInField = () => {
      // Removes both listeners first, so the text is selected only once.
      this.pendingSelection.abort();
      if (root.activeElement !== field) return;
      // Setting the value fires no `input` event, so the text isn't sent to the page. As it is
      // selected, the next text entered in the field replaces it, and the typing forwarder, which
      // reads the whole field, sends only the new text.
      field.value = text;
      field.select();
    };
    window.addEventListener('mousemove', markInField, { capture: true, signal });
    // Drops the waiting text when the window loses the focus, so that a later mouse movement
    // doesn't select outdated text.
    window.addEventListener('blur', () => this.pendingSelection.abort(), { signal });
  }

  private showDialog(dialog: PageDialog | null): void {
    // Read before the dialog opens or closes, because both replace the dialog's content and a
    // focused button or field in it would lose the focus.
    const hasKeyboard = this.root.activeElement !== null;
    // An inert element can't take the focus, so the request is kept for
    // `attributeChangedCallback`. A null dialog clears it.
    this.isDialogFocusPending = this.inert && dialog?.takesKeyboard === true;
    if (!dialog) {
      this.dialog.close();
      if (hasKeyboard) this.field.focus({ preventScroll: true });
      return;
    }
    this.dialog.open(dialog);
    // If `body` is the active element, nothing else in the window's page has the focus. Otherwise,
    // a dialog takes it from there only if `takesKeyboard` is set.
    const isFree = hasKeyboard || document.activeElement === document.body;
    if (isFree || dialog.takesKeyboard) this.dialog.focus();
  }

  /**
   * Names the field as well as the element, because the field is what has the focus while the user
   * types. An empty title gives `Web page`.
   */
  private setAccessibleName(title: string): void {
    this.internals.role = 'document';
    this.internals.ariaLabel = title || 'Web page';
    this.field.ariaLabel = title || 'Web page';
  }

  /**
   * These events don't bubble, so listeners belong on the element itself.
   */
  private tell<Name extends keyof GuestElementEvents>(
    name: Name,
    detail: GuestElementEvents[Name],
  ): void {
    this.dispatchEvent(new CustomEvent(name, { detail }));
  }
}
