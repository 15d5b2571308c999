import { stripVTControlCharacters } from 'node:util';
import { Redaction } from '../../../base/node/redaction';

const KEPT = 256 * 1024;

/** What a run has printed; of a long one, the end. Only whole lines can be searched for secrets. */
export class RunLog {
  #text = '';
  /** What each stream has begun: a program may write to two at once. */
  #begun = new Map<string, string>();
  #redaction = new Redaction([]);
  readonly #keep: (text: string) => void;

  /** `keep` gets what is added, without the secrets. */
  constructor(keep: (text: string) => void = () => {}) {
    this.#keep = keep;
  }

  /** Goes on with what was kept before. */
  resume(text: string): void {
    this.#text = text.slice(-KEPT);
  }

  /** From here on these stand in no line. */
  hide(secrets: readonly string[]): void {
    this.#redaction = new Redaction(secrets);
  }

  append = (text: string, stream = ''): void => {
    const lines = ((this.#begun.get(stream) ?? '') + text).split('\n');
    this.#begun.set(stream, (lines.pop() ?? '').slice(-KEPT));
    if (lines.length > 0) this.#add(lines);
  };

  /** What was printed last may lack its end. */
  endLine(): void {
    for (const [stream, line] of this.#begun) if (line !== '') this.append('\n', stream);
  }

  /** Of an app that runs for days. */
  note(text: string): void {
    this.endLine();
    this.append(`[${new Date().toLocaleString()}] ${text}\n`);
  }

  /** Says what the run does next. */
  heading(text: string): void {
    this.endLine();
    this.append(`$ ${text}\n`);
  }

  get text(): string {
    return this.#text.slice(-KEPT);
  }

  #add(lines: string[]): void {
    // Progress bars write one line over and over.
    const last = (line: string) => line.replace(/\r$/, '').replace(/^.*\r/, '');
    const plain = lines.map((line) => last(stripVTControlCharacters(line)));
    const text = `${this.#redaction.redact(plain, KEPT).join('\n')}\n`;
    this.#keep(text);
    this.#text += text;
    if (this.#text.length > 2 * KEPT) this.#text = this.#text.slice(-KEPT);
  }
}
