const TOLD_EVERY_MS = 50;
/** The maximum number of characters in a report. The windows keep no more than this of an output. */
const MOST_TOLD = 256 * 1024;

export interface PrintedText {
  text: string;
  /** The total size of the output up to and including this text. */
  observedSize: number;
}

/**
 * Reports the output of a command to the windows that display it. Collects the output for a moment, and reports only
 * its end if there is a lot.
 */
export class OutputReporter {
  #printed: PrintedText[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly redact: (text: string) => string,
    private readonly tell: (printed: PrintedText) => void,
  ) {}

  add(printed: PrintedText): void {
    // Each text is reported separately. From its `observedSize`, a window recognizes whether it has already received
    // this text as part of a summary.
    this.#printed.push(printed);
    this.#timer ??= setTimeout(() => this.#tellEnd(), TOLD_EVERY_MS).unref();
  }

  /** Discards the collected output, because the summary of the command contains all of it. */
  discard(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#printed = [];
  }

  #tellEnd(): void {
    const printed = this.#printed;
    this.discard();
    let room = MOST_TOLD;
    const lastTexts: PrintedText[] = [];
    for (const piece of printed.toReversed()) {
      if (room === 0) break;
      // Secrets are removed before the text is cut, because half a secret wouldn't be recognized.
      const text = this.redact(piece.text).slice(-room);
      room -= text.length;
      lastTexts.unshift({ ...piece, text });
    }
    for (const piece of lastTexts) this.tell(piece);
  }
}
