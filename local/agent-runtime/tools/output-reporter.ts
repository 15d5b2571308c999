const TOLD_EVERY_MS = 50;
/** In characters; the windows keep no more of a log. */
const MOST_TOLD = 256 * 1024;

export interface PrintedText {
  text: string;
  /** How much the command had printed with it. */
  observedSize: number;
}

/** What a command prints, for those who watch it: gathered for a moment, and of a flood only the end. */
export class OutputReporter {
  #printed: PrintedText[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly redact: (text: string) => string,
    private readonly tell: (printed: PrintedText) => void,
  ) {}

  add(printed: PrintedText): void {
    // Each by itself: by their sizes the windows tell which of them a summary holds already.
    this.#printed.push(printed);
    this.#timer ??= setTimeout(() => this.#tellEnd(), TOLD_EVERY_MS).unref();
  }

  /** The summary of the command says it all. */
  discard(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#printed = [];
  }

  #tellEnd(): void {
    const printed = this.#printed;
    this.discard();
    let room = MOST_TOLD;
    const end: PrintedText[] = [];
    for (const piece of printed.toReversed()) {
      if (room === 0) break;
      // Half a secret is not known as one.
      const text = this.redact(piece.text).slice(-room);
      room -= text.length;
      end.unshift({ ...piece, text });
    }
    for (const piece of end) this.tell(piece);
  }
}
