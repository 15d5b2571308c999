import { stripVTControlCharacters } from 'node:util';
import { Redaction } from '../../../base/node/redaction';

const MAX_LENGTH = 256 * 1024;

/**
 * Collects the output of a program, and redacts secrets in it. Only complete lines are added, because a secret may
 * arrive in several parts. Only the end of a long output is kept.
 */
export class RunLog {
  #text = '';
  /** The incomplete last line of each stream. A program may write to two streams at once. */
  #incompleteLines = new Map<string, string>();
  #redaction = new Redaction([]);
  readonly #keep: (text: string) => void;

  /** `keep` is called with all text that is added, after secrets were redacted. */
  constructor(keep: (text: string) => void = () => {}) {
    this.#keep = keep;
  }

  /** Continues a log that was stored earlier. */
  resume(text: string): void {
    this.#text = text.slice(-MAX_LENGTH);
  }

  /** Redacts these secrets in all lines that are added from now on. */
  hide(secrets: readonly string[]): void {
    this.#redaction = new Redaction(secrets);
  }

  append = (text: string, stream = ''): void => {
    const lines = ((this.#incompleteLines.get(stream) ?? '') + text).split('\n');
    this.#incompleteLines.set(stream, (lines.pop() ?? '').slice(-MAX_LENGTH));
    if (lines.length > 0) this.#add(lines);
  };

  endLine(): void {
    for (const [stream, line] of this.#incompleteLines) if (line !== '') this.append('\n', stream);
  }

  /** Adds a message with the current time, because the log of a live app can cover several days. */
  note(text: string): void {
    this.endLine();
    this.append(`[${new Date().toLocaleString()}] ${text}\n`);
  }

  heading(text: string): void {
    this.endLine();
    this.append(`$ ${text}\n`);
  }

  get text(): string {
    return this.#text.slice(-MAX_LENGTH);
  }

  #add(lines: string[]): void {
    // Progress bars rewrite the same line. Only its last state is kept.
    const last = (line: string) => line.replace(/\r$/, '').replace(/^.*\r/, '');
    const plain = lines.map((line) => last(stripVTControlCharacters(line)));
    const text = `${this.#redaction.redact(plain, MAX_LENGTH).join('\n')}\n`;
    this.#keep(text);
    this.#text += text;
    if (this.#text.length > 2 * MAX_LENGTH) this.#text = this.#text.slice(-MAX_LENGTH);
  }
}
