const PAUSE_MS = 40;

/** Shows the text of an answer while the model is writing it. The text is sent every 40 ms. */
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

  /** Discards the text, because it has turned out not to be the answer. */
  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#text = '';
    if (this.#shown) this.#tell({ type: 'answer.replace', content: '' });
    this.#shown = false;
  }
}
