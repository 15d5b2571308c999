import { dirname } from 'node:path';
import { messageOf } from '../../../base/common/message-of';
import { discardUnfinishedWrites } from '../../../base/node/guarded-file';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { isUnsentText, type KeptTexts, type TextChanges } from '../../shared/channels/kept-texts';

/** From the first change to the write: a crash takes no more than this and the write itself. */
const WRITE_AFTER_MS = 300;
/** A full disk may have room again without anybody typing. */
const RETRY_AFTER_MS = 5000;

/** One text a line, so that a change costs no more than its own text. */
const lineOf = (name: string, text: string) => JSON.stringify([name, text]);

function readLine(line: string): [name: string, line: string] | null {
  try {
    const [name, text] = JSON.parse(line);
    return typeof name === 'string' && typeof text === 'string' ? [name, line] : null;
  } catch {
    return null;
  }
}

/** One account's texts: in memory at once, and on the disk soon after. */
export class KeptTextFile {
  private lines: Promise<Map<string, string>> | null = null;
  private timer: NodeJS.Timeout | undefined;
  private saving = Promise.resolve(true);
  private isChanged = false;
  /** What the disk has of them. */
  private written = new Map<string, string>();
  /** What cannot be read takes nothing in, either. */
  private isReadable = true;

  constructor(
    private readonly path: string,
    /** Called after each write. */
    private readonly onWritten: (isSaved: boolean) => void,
  ) {}

  async read(): Promise<KeptTexts> {
    const lines = await this.load();
    return Object.fromEntries([...lines.values()].map((line) => JSON.parse(line)));
  }

  async keep(changes: TextChanges): Promise<void> {
    const lines = await this.load();
    for (const [name, text] of Object.entries(changes)) {
      if (text === null) lines.delete(name);
      else lines.set(name, lineOf(name, text));
    }
    this.isChanged = true;
    this.timer ??= setTimeout(this.save, WRITE_AFTER_MS);
  }

  /** Answers whether everything kept so far is on the disk. */
  save = (): Promise<boolean> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.saving = this.saving.then(() => this.writeChanges());
    return this.saving;
  };

  /** Whether something that the user wrote does not get to the disk. */
  async losesWords(): Promise<boolean> {
    if (await this.save()) return false;
    // Nothing is taken in while the file can't be read.
    if (!this.lines) return true;
    const lines = [...(await this.lines)];
    return lines.some(([name, line]) => isUnsentText(name) && this.written.get(name) !== line);
  }

  private async writeChanges(): Promise<boolean> {
    if (!this.isChanged || !this.lines) return this.isReadable;
    const lines = await this.lines;
    this.isChanged = false;
    const writing = new Map(lines);
    try {
      await ensurePrivateDirectory(dirname(this.path));
      await writePrivateFileAtomically(this.path, [...writing.values()].join('\n'));
      this.written = writing;
      this.onWritten(true);
      return true;
    } catch (error) {
      console.warn('[kept-texts] could not write', messageOf(error));
      this.isChanged = true;
      this.timer ??= setTimeout(this.save, RETRY_AFTER_MS).unref();
      this.onWritten(false);
      return false;
    }
  }

  private load(): Promise<Map<string, string>> {
    this.lines ??= this.readFile().catch((error: unknown) => {
      // Writing now would put the new texts in the place of all others.
      this.lines = null;
      this.isReadable = false;
      this.onWritten(false);
      throw error;
    });
    return this.lines;
  }

  private async readFile(): Promise<Map<string, string>> {
    await discardUnfinishedWrites(this.path);
    const content = await readFileIfPresent(this.path);
    this.isReadable = true;
    const lines = (content ?? '').split('\n').map(readLine);
    const read = lines.filter((line) => line !== null);
    this.written = new Map(read);
    return new Map(read);
  }
}
