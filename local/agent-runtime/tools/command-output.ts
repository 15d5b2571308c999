import { type FileHandle, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { ensurePrivateDirectory } from '../../../base/node/private-file';
import { MAX_ANSWER_LENGTH } from './agent-tool';

const KEPT = 256 * 1024;
const LONGEST_LINE = 64 * 1024;
/** The maximum size of an output file. Without a limit, a command that never stops writing would fill the disk. */
const LARGEST_FILE = 100 * 1024 * 1024;

/** Keeps the last characters of an output. */
class Tail {
  #text = '';
  /** The total number of characters that were written. */
  length = 0;

  get text(): string {
    return this.#text.slice(-KEPT);
  }

  get truncated(): boolean {
    return this.length > KEPT;
  }

  append(chunk: string): void {
    this.#text += chunk;
    this.length += chunk.length;
    // Cuts the text only when it is twice as long as necessary, because copying it for every chunk would be too slow.
    if (this.#text.length > 2 * KEPT) this.#text = this.text;
  }
}

/** Writes the complete output to a file as it arrives, without the secrets in it. */
class OutputFile {
  size = 0;
  /** The reason why the output couldn't be saved, or an empty string. */
  failure = '';
  /**
   * The beginning of a line that isn't complete yet. It is written together with the rest of the line, so that a secret
   * in the line can be recognized.
   */
  #rest = '';
  #file: FileHandle | null = null;
  #written = Promise.resolve();

  constructor(
    readonly path: string,
    private readonly redact: (text: string) => string,
  ) {
    this.#then(async () => {
      await ensurePrivateDirectory(dirname(path));
      this.#file = await open(path, 'wx', 0o600);
    });
  }

  write(text: string): void {
    const all = this.#rest + text;
    const end = all.length > LONGEST_LINE ? all.length : all.lastIndexOf('\n') + 1;
    this.#rest = all.slice(end);
    this.#append(all.slice(0, end));
  }

  async close(): Promise<void> {
    this.#append(this.#rest);
    await this.#written;
    await this.#file?.close().catch(() => {});
    // Deletes an incomplete file, because it could be mistaken for the whole output, and takes up space on a disk that
    // may be full.
    if (this.failure) await rm(this.path, { force: true }).catch(() => {});
  }

  #append(text: string): void {
    if (text === '' || this.failure || this.size > LARGEST_FILE) return;
    const bytes = Buffer.from(this.redact(text));
    this.size += bytes.length;
    this.#then(async () => this.#file?.appendFile(bytes));
  }

  #then(work: () => Promise<void>): void {
    this.#written = this.#written.then(work).catch((error: Error) => {
      this.failure ||= error.message;
    });
  }
}

/** The output of a command. Its end is kept in memory, and a long output is also saved to a file. */
export class CommandOutput {
  readonly printed = new Tail();
  observedSize = 0;
  file: OutputFile | null = null;

  constructor(
    private readonly path: string,
    private readonly redact: (text: string) => string,
  ) {}

  append(text: string, size: number): void {
    this.observedSize += size;
    this.printed.append(text);
    this.file?.write(text);
    if (this.printed.length > MAX_ANSWER_LENGTH) this.saveAll();
  }

  saveAll(): void {
    if (this.file) return;
    this.file = new OutputFile(this.path, this.redact);
    this.file.write(this.printed.text);
  }
}
