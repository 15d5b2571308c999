import { stripVTControlCharacters } from 'node:util';

const KEPT = 256 * 1024;

/** What a run has printed; of a long one, the end. */
export class RunLog {
  #text = '';

  append(text: string): void {
    // Progress bars write one line over and over.
    this.#text += stripVTControlCharacters(text)
      .replace(/\r\n/g, '\n')
      .replace(/[^\n]*\r/g, '');
    if (this.#text.length > 2 * KEPT) this.#text = this.#text.slice(-KEPT);
  }

  /** Says what the run does next. */
  heading(text: string): void {
    const gap = this.#text === '' || this.#text.endsWith('\n') ? '' : '\n';
    this.#text += `${gap}$ ${text}\n`;
  }

  get text(): string {
    return this.#text.slice(-KEPT);
  }
}
