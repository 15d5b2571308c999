const PAUSE_MS = 40;

/** Sends the text of an answer while it is written, a few words at a time. */
export class StreamedAnswer {
  readonly #tell: (event: { type: string; content: string }) => void;
  #text = '';
  #timer: NodeJS.Timeout | undefined;
  #shown = false;

  constructor(tell: (event: { type: string; content: string }) => void) {
    this.#tell = tell;
  }

  write(text: string): void {
    this.#text += text;
    this.#timer ??= setTimeout(() => this.flush(), PAUSE_MS);
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#text) this.#tell({ type: 'answer.delta', content: this.#text });
    this.#shown ||= this.#text !== '';
    this.#text = '';
  }

  /** What was written was not the answer. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#text = '';
    if (this.#shown) this.#tell({ type: 'answer.replace', content: '' });
    this.#shown = false;
  }
}
