import type { ProtocolSession } from '../../../base/node/browser-session';
import { CHANNEL_STREAM, MOVE } from '../page-frames';
import type { PageRoad } from './byte-road';
import type { PageStream } from './guest-service';

interface Candidate {
  stream: PageStream;
  /** What came over the new road before the last word on the old one. */
  early: string[];
}

/**
 * Carries texts between the main process and a page's current document, in order. They begin on the
 * debugging pipe, which every document has, and move to a socket of their own once it is open: that
 * halves the time of a question and its answer.
 */
export class DocumentLink {
  private document: { session: ProtocolSession; receiver: string } | null = null;
  private readonly outbox: string[] = [];
  private fast: PageStream | null = null;
  private readonly candidates = new Map<string, Candidate>();
  /** Documents that have said their last word on the pipe. */
  private moving: string | null = null;

  constructor(
    road: PageRoad,
    private readonly onText: (text: string) => void,
  ) {
    road.serveStream(CHANNEL_STREAM, (stream) => this.accept(stream));
  }

  get isOpen(): boolean {
    return this.document !== null;
  }

  /** The document's function that takes our texts is at hand. */
  open(session: ProtocolSession, receiver: string): void {
    this.document = { session, receiver };
  }

  close(): void {
    this.document = null;
    this.outbox.length = 0;
    this.fast = null;
    this.moving = null;
  }

  /** A text that came over the pipe. */
  hear(text: string): void {
    if (!text.startsWith(MOVE)) {
      this.onText(text);
      return;
    }
    this.moving = text.slice(MOVE.length);
    this.move();
  }

  /** False when there is no document to take it. */
  deliver(text: string): boolean {
    if (!this.document) return false;
    if (this.fast) this.fast.send(text);
    // What is sent in one go crosses in one call.
    else if (this.outbox.push(text) === 1) queueMicrotask(() => this.flush());
    return true;
  }

  private accept(stream: PageStream): void {
    const candidate: Candidate = { stream, early: [] };
    let id: string | null = null;
    stream.onMessage((data) => {
      const text = String(data);
      if (id === null) {
        id = text;
        this.candidates.set(id, candidate);
        this.move();
      } else if (this.fast === stream) {
        this.onText(text);
      } else {
        candidate.early.push(text);
      }
    });
    stream.onClose(() => {
      if (id !== null) this.candidates.delete(id);
      if (this.fast === stream) this.fast = null;
    });
  }

  private move(): void {
    const candidate = this.candidates.get(this.moving ?? '');
    if (!candidate || !this.document) return;
    this.outbox.push(MOVE);
    this.flush();
    this.fast = candidate.stream;
    for (const text of candidate.early.splice(0)) this.onText(text);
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
