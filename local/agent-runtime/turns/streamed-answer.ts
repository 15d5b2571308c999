const PAUSE_MS = 40;

/** Shows the text of an answer while the model is writing it. The text is sent every 40 ms. */
export class StreamedAnswer {
  readonly #sendEvent: (event: { type: string; content: string }) => void;
  #text = '';
  #timer: NodeJS.Timeout | undefined;
  #isShown = false;

  constructor(sendEvent: (event: { type: string; content: string }) => void) {
    this.#sendEvent = sendEvent;
  }

  write(text: string): void {
    this.#text += text;
    this.#timer ??= setTimeout(() => this.flush(), PAUSE_MS);
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#text) this.#sendEvent({ type: 'answer.delta', content: this.#text });
    this.#isShown ||= this.#text !== '';
    this.#text = '';
  }

  clear(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#text = '';
    if (this.#isShown) this.#sendEvent({ type: 'answer.replace', content: '' });
    this.#isShown = false;
  }
}
