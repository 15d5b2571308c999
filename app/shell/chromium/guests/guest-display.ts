/*
 * Connects one stream to one guest page in both directions. Beginning waits for the page's
 * session, subscribes to the guest's events and then creates the screencast; from then on, events
 * leave as JSON text and pictures as binary data. Incoming frames are dispatched by kind to the
 * guest or to the screencast. Closing the stream ends the screencast and all subscriptions, even
 * if it happens during the wait.
 */
import type { MessageFromGuestElement, MessageToGuestElement } from '../../guest-messages';
import type { PageStream } from '../guest-service';
import type { ChromiumGuest } from './guest';
import { GuestScreencast } from './guest-screencast';

/** Shows a guest page in an element of the window's page, and passes the user's input on to the guest page. */
export class GuestDisplay {
  private picture: GuestScreencast | null = null;
  private isClosed = false;

  constructor(
    private readonly stream: PageStream,
    private readonly guest: ChromiumGuest,
  ) {
    stream.onClose(() => {
      this.isClosed = true;
      // There is no picture yet if the stream closes while the page is being attached; the flag
      // covers that case.
      this.picture?.end();
    });
  }

  async begin(): Promise<void> {
    const { guest, stream } = this;
    const page = await guest.attached();
    // The stream may have closed during the wait. Nothing below awaits, so it can't close
    // unnoticed between this check and the registration of the listeners.
    if (this.isClosed) return;
    this.tell({ kind: 'attached', contentsId: guest.id });
    this.follow();
    this.tell({ kind: 'document-ready' });
    this.picture = new GuestScreencast(page, (picture) => stream.send(picture));
    // A layout that arrived before the picture existed could only set this flag, so it takes
    // effect here.
    if (guest.isShown) this.picture.start();
  }

  receive(frame: MessageFromGuestElement): void {
    const { guest } = this;
    switch (frame.kind) {
      case 'layout': {
        const { isShown, ...pane } = frame.layout;
        // Not awaited: the visibility below changes at once, even if the layout is slow or fails.
        guest.layOut(pane).catch(() => {});
        guest.isShown = isShown;
        // Repeated layouts are harmless, since starting a running screencast or stopping a stopped
        // one sends no command.
        if (isShown) this.picture?.start();
        else this.picture?.stop();
        break;
      }
      case 'pointer':
        guest.receivePointer(frame.pointer);
        break;
      case 'drag':
        guest.receiveDrag(frame.drag);
        break;
      case 'key':
        guest.receiveKey(frame.key);
        break;
      case 'character':
        guest.receiveCharacter(frame.character);
        break;
      case 'compose':
        guest.compose(frame.text);
        break;
      case 'insert':
        guest.insertText(frame.text).catch(() => {});
        break;
      case 'paste':
        guest.paste(frame.content).catch(() => {});
        break;
      case 'drawn':
        // Frees a place among the pictures not drawn yet, and sends the newest waiting picture if
        // there is one.
        this.picture?.drawn();
        break;
      case 'choose':
        guest.choose(frame.index);
        break;
      case 'enter':
        guest.enter(frame.value);
        break;
      case 'answer-dialog':
        guest.answerDialog(frame.accept, frame.text, frame.silence);
        break;
    }
  }

  /**
   * Called once, after the page is attached. The subscriptions live exactly as long as the stream,
   * so the listener that ends them is registered here too.
   */
  private follow(): void {
    const { guest, stream } = this;
    const { displayEvents } = guest;
    const subscriptions = [
      guest.on('document-ready', () => this.tell({ kind: 'document-ready' })),
      guest.on('process-gone', ({ reason }) => this.tell({ kind: 'process-gone', reason })),
      guest.on('title-changed', (title) => this.tell({ kind: 'title', title })),
      displayEvents.on('host-message', (channel, args) =>
        this.tell({ kind: 'message', channel, args }),
      ),
      displayEvents.on('cursor', (cursor, title) => this.tell({ kind: 'cursor', cursor, title })),
      displayEvents.on('copied', (content) => this.tell({ kind: 'copied', content })),
      displayEvents.on('marked', (text) => this.tell({ kind: 'marked', text })),
      displayEvents.on('select-box', (box) =>
        this.tell({ kind: 'select-box', box, drawingScale: guest.drawingScale }),
      ),
      displayEvents.on('value-box', (box) =>
        this.tell({ kind: 'value-box', box, drawingScale: guest.drawingScale }),
      ),
      displayEvents.on('dialog', (dialog) => this.tell({ kind: 'dialog', dialog })),
    ];
    stream.onClose(() => {
      for (const unsubscribe of subscriptions) unsubscribe();
    });
  }

  /**
   * Sends a string, whereas pictures go to the stream as buffers.
   */
  private tell(frame: MessageToGuestElement): void {
    this.stream.send(JSON.stringify(frame));
  }
}
