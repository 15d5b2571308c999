import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { resolveInside } from './contained-path';

const REMEMBERED = 20_000;

export const versionOf = (bytes: Buffer): string =>
  createHash('sha256').update(bytes).digest('hex');

interface Reader {
  conversationId: string;
  folder: string;
}

/**
 * The version of each file that a conversation's agent knows, so that it overwrites no other. What it
 * has read in the project's folder it also knows in the worktree that was made from it.
 */
export class SeenFiles {
  readonly #versions = new Map<string, string>();

  async note(reader: Reader, path: string, bytes: Buffer): Promise<void> {
    const key = await this.#key(reader, path);
    this.#versions.delete(key);
    this.#versions.set(key, versionOf(bytes));
    const [oldest] = this.#versions.keys();
    if (this.#versions.size > REMEMBERED && oldest) this.#versions.delete(oldest);
  }

  /** What the agent knows of a file that now holds these bytes. */
  async compare(
    reader: Reader,
    path: string,
    bytes: Buffer,
  ): Promise<'current' | 'outdated' | 'never-read'> {
    const seen = this.#versions.get(await this.#key(reader, path));
    if (seen === undefined) return 'never-read';
    return seen === versionOf(bytes) ? 'current' : 'outdated';
  }

  async #key({ conversationId, folder }: Reader, path: string): Promise<string> {
    const place = relative(await realpath(folder), await resolveInside(folder, path));
    return `${conversationId}\0${place}`;
  }
}
