import type { ProtocolSession } from '../../../base/node/browser-session';
import { CHANNEL_STREAM, LAST_MESSAGE_PREFIX } from '../page-messages';
import type { PageStream } from './guest-service';
import type { PageEndpoint } from './loopback-server';

interface DocumentSocket {
  stream: PageStream;
  early: string[];
}

/**
 * Exchanges messages between the main process and a page's current document, in order. Uses the debugging pipe at
 * first, because it is always available, and a WebSocket as soon as one is open, because it is twice as fast.
 */
export class DocumentLink {
  private document: { session: ProtocolSession; receiver: string } | null = null;
  private readonly outbox: string[] = [];
  private activeSocket: PageStream | null = null;
  private readonly openSockets = new Map<string, DocumentSocket>();
  private switchedDocumentId: string | null = null;

  constructor(
    endpoint: PageEndpoint,
    private readonly onText: (text: string) => void,
  ) {
    endpoint.serveStream(CHANNEL_STREAM, (stream) => this.accept(stream));
  }

  get isOpen(): boolean {
    return this.document !== null;
  }

  open(session: ProtocolSession, receiver: string): void {
    this.document = { session, receiver };
  }

  close(): void {
    this.document = null;
    this.outbox.length = 0;
    this.activeSocket = null;
    this.switchedDocumentId = null;
  }

  /** Handles a text that has arrived over the pipe. */
  receiveFromPipe(text: string): void {
    if (!text.startsWith(LAST_MESSAGE_PREFIX)) {
      this.onText(text);
      return;
    }
    this.switchedDocumentId = text.slice(LAST_MESSAGE_PREFIX.length);
    this.move();
  }

  /** Sends a text to the document. Returns false if there is no document. */
  deliver(text: string): boolean {
    if (!this.document) return false;
    if (this.activeSocket) this.activeSocket.send(text);
    // Sends texts together if they are added in the same task of the event loop. The first text schedules the flush,
    // and later ones are only added to the outbox.
    else if (this.outbox.push(text) === 1) queueMicrotask(() => this.flush());
    return true;
  }

  private accept(stream: PageStream): void {
    const socket: DocumentSocket = { stream, early: [] };
    let id: string | null = null;
    stream.onMessage((data) => {
      const text = String(data);
      if (id === null) {
        id = text;
        this.openSockets.set(id, socket);
        this.move();
      } else if (this.activeSocket === stream) {
        this.onText(text);
      } else {
        socket.early.push(text);
      }
    });
    stream.onClose(() => {
      if (id !== null) this.openSockets.delete(id);
      if (this.activeSocket === stream) this.activeSocket = null;
    });
  }

  private move(): void {
    const socket = this.openSockets.get(this.switchedDocumentId ?? '');
    if (!socket || !this.document) return;
    this.outbox.push(LAST_MESSAGE_PREFIX);
    this.flush();
    this.activeSocket = socket.stream;
    for (const text of socket.early.splice(0)) this.onText(text);
  }

  private flush(): void {
    const texts = this.outbox.splice(0);
    if (texts.length === 0 || !this.document) return;
    const { session, receiver } = this.document;
    session
      .send('Runtime.callFunctionOn', {
        objectId: receiver,
        functionDeclaration: 'function (...texts) { for (const text of texts) this(text); }',
        arguments: texts.map((value) => ({ value })),
      })
      .catch(() => {});
  }
}
