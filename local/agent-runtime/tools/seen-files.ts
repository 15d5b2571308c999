import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { resolvePathInside } from './contained-path';
import { ALL_LINES, joinLineRanges, type LineRange } from './seen-lines';

const REMEMBERED = 20_000;

export const hashContent = (bytes: Buffer): string =>
  createHash('sha256').update(bytes).digest('hex');

interface Reader {
  conversationId: string;
  folder: string;
}

interface SeenFile {
  version: string;
  lines: readonly LineRange[];
}

/**
 * Records which lines of a file an agent has read, and in which version. This prevents the agent from overwriting
 * changes that it hasn't read. If the agent has read a file in the project folder, the same file in the chat's worktree
 * also counts as read.
 */
export class SeenFiles {
  readonly #files = new Map<string, SeenFile>();

  /**
   * Records that the agent has read some lines of a file. Keeps the lines that the agent has read before, unless the
   * file has changed since.
   */
  async recordRead(
    reader: Reader,
    path: string,
    bytes: Buffer,
    lines: readonly LineRange[] = ALL_LINES,
  ): Promise<void> {
    const key = await this.#key(reader, path);
    const version = hashContent(bytes);
    const previousEntry = this.#files.get(key);
    this.#files.delete(key);
    const knownLines = previousEntry?.version === version ? previousEntry.lines : [];
    this.#files.set(key, { version, lines: joinLineRanges([...knownLines, ...lines]) });
    const [oldest] = this.#files.keys();
    if (this.#files.size > REMEMBERED && oldest) this.#files.delete(oldest);
  }

  async getKnownLines(reader: Reader, path: string): Promise<readonly LineRange[]> {
    return this.#files.get(await this.#key(reader, path))?.lines ?? [];
  }

  /** Returns whether the agent has read the current version of a file, an older one, or none. */
  async compareVersion(
    reader: Reader,
    path: string,
    bytes: Buffer,
  ): Promise<'current' | 'outdated' | 'never-read'> {
    const entry = this.#files.get(await this.#key(reader, path));
    if (entry === undefined) return 'never-read';
    return entry.version === hashContent(bytes) ? 'current' : 'outdated';
  }

  async #key({ conversationId, folder }: Reader, path: string): Promise<string> {
    const relativePath = relative(await realpath(folder), await resolvePathInside(folder, path));
    return `${conversationId}\0${relativePath}`;
  }
}
