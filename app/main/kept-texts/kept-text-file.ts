import { dirname } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { removeLeftoverTemporaryFiles } from '../../../base/node/verified-file';
import {
  isStorageKeyOfUnsentDraft,
  type KeptTexts,
  type TextChanges,
} from '../../shared/channels/kept-texts';

/**
 * How long to wait before writing a change to the file. If the application crashes, the changes that are still waiting
 * are lost.
 */
const WRITE_AFTER_MS = 300;
/** How long to wait before repeating a write that has failed, for example because the disk was full. */
const RETRY_AFTER_MS = 5000;

const formatLine = (name: string, text: string) => JSON.stringify([name, text]);

function readLine(line: string): [name: string, line: string] | null {
  try {
    const [name, text] = JSON.parse(line);
    return typeof name === 'string' && typeof text === 'string' ? [name, line] : null;
  } catch {
    return null;
  }
}

/**
 * The drafts and other remembered texts of one account. Changes apply in memory first, and are written to disk soon
 * after.
 */
export class KeptTextFile {
  private lines: Promise<Map<string, string>> | null = null;
  private timer: NodeJS.Timeout | undefined;
  private saving = Promise.resolve(true);
  private isChanged = false;
  /** The lines that were last written to the file, by their keys. They show which lines have changed since. */
  private written = new Map<string, string>();
  /** Whether the file could be read. An unreadable file is never overwritten. */
  private isReadable = true;

  constructor(
    private readonly path: string,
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
      else lines.set(name, formatLine(name, text));
    }
    this.isChanged = true;
    this.timer ??= setTimeout(this.save, WRITE_AFTER_MS);
  }

  /** Writes pending changes. Returns whether all changes so far are on disk. */
  save = (): Promise<boolean> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.saving = this.saving.then(() => this.writeChanges());
    return this.saving;
  };

  /** Returns whether quitting now would lose unsent text, because it can't be written to disk. */
  async wouldLoseUnsentText(): Promise<boolean> {
    if (await this.save()) return false;
    if (!this.lines) return true;
    const lines = [...(await this.lines)];
    return lines.some(
      ([name, line]) => isStorageKeyOfUnsentDraft(name) && this.written.get(name) !== line,
    );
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
      console.warn('[kept-texts] could not write', getErrorMessage(error));
      this.isChanged = true;
      this.timer ??= setTimeout(this.save, RETRY_AFTER_MS).unref();
      this.onWritten(false);
      return false;
    }
  }

  private load(): Promise<Map<string, string>> {
    this.lines ??= this.readFile().catch((error: unknown) => {
      this.lines = null;
      this.isReadable = false;
      this.onWritten(false);
      throw error;
    });
    return this.lines;
  }

  private async readFile(): Promise<Map<string, string>> {
    await removeLeftoverTemporaryFiles(this.path);
    const content = await readFileIfPresent(this.path);
    this.isReadable = true;
    const lines = (content ?? '').split('\n').map(readLine);
    const read = lines.filter((line) => line !== null);
    this.written = new Map(read);
    return new Map(read);
  }
}
