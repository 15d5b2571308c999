const REPORT_INTERVAL_MS = 50;
/** The maximum number of characters in a report. The application's windows keep only this much of an output. */
const MAX_REPORTED_CHARACTERS = 256 * 1024;

export interface PrintedText {
  text: string;
  /** The total number of bytes that the command has printed so far. */
  observedSize: number;
}

/**
 * Reports the output of a command to the windows that display it, at intervals of 50 ms. If there is too much output,
 * leaves out the beginning.
 */
export class OutputReporter {
  #printed: PrintedText[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly redact: (text: string) => string,
    private readonly report: (printed: PrintedText) => void,
  ) {}

  add(printed: PrintedText): void {
    this.#printed.push(printed);
    this.#timer ??= setTimeout(() => this.#reportEnd(), REPORT_INTERVAL_MS).unref();
  }

  /** Discards the output that wasn't reported yet, because the summary of the command contains all of it. */
  discard(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#printed = [];
  }

  #reportEnd(): void {
    const printed = this.#printed;
    this.discard();
    let room = MAX_REPORTED_CHARACTERS;
    const lastTexts: PrintedText[] = [];
    for (const piece of printed.toReversed()) {
      if (room === 0) break;
      // Secrets are removed before the text is cut, because half a secret wouldn't be recognized.
      const text = this.redact(piece.text).slice(-room);
      room -= text.length;
      lastTexts.unshift({ ...piece, text });
    }
    for (const piece of lastTexts) this.report(piece);
  }
}
