import { dirname } from 'node:path';
import { messageOf } from '../../../base/common/message-of';
import { discardUnfinishedWrites } from '../../../base/node/guarded-file';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import type { KeptTexts } from '../../shared/channels/kept-texts';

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
  private writing: Promise<void> = Promise.resolve();
  private isChanged = false;

  constructor(
    private readonly path: string,
    /** Called after each write. */
    private readonly onWritten: (isSaved: boolean) => void,
  ) {}

  async read(): Promise<KeptTexts> {
    const lines = await this.load();
    return Object.fromEntries([...lines.values()].map((line) => JSON.parse(line)));
  }

  async keep(name: string, text: string | null): Promise<void> {
    const lines = await this.load();
    if (text === null) {
      if (!lines.delete(name)) return;
    } else {
      const line = lineOf(name, text);
      if (lines.get(name) === line) return;
      // The names stand in the order of their last change.
      lines.delete(name);
      lines.set(name, line);
    }
    this.isChanged = true;
    this.timer ??= setTimeout(this.write, WRITE_AFTER_MS);
  }

  /** Answers when everything kept so far is on the disk, or could not be brought there. */
  write = (): Promise<void> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.writing = this.writing.then(() => this.writeChanges());
    return this.writing;
  };

  private async writeChanges(): Promise<void> {
    if (!this.isChanged || !this.lines) return;
    const lines = await this.lines;
    this.isChanged = false;
    try {
      await ensurePrivateDirectory(dirname(this.path));
      await writePrivateFileAtomically(this.path, [...lines.values()].join('\n'));
      this.onWritten(true);
    } catch (error) {
      console.warn('[kept-texts] could not write', messageOf(error));
      this.isChanged = true;
      this.timer ??= setTimeout(this.write, RETRY_AFTER_MS).unref();
      this.onWritten(false);
    }
  }

  private load(): Promise<Map<string, string>> {
    this.lines ??= this.readFile().catch((error: unknown) => {
      // Writing now would put the new texts in the place of all others.
      this.lines = null;
      this.onWritten(false);
      throw error;
    });
    return this.lines;
  }

  private async readFile(): Promise<Map<string, string>> {
    await discardUnfinishedWrites(this.path);
    const content = await readFileIfPresent(this.path);
    const lines = (content ?? '').split('\n').map(readLine);
    return new Map(lines.filter((line) => line !== null));
  }
}
