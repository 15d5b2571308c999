import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { hashContent } from './seen-files';

/**
 * Saves the contents that files had before an agent changed them. Each content is saved once, and its hash is the file
 * name.
 */
export class PreviousFileContents {
  constructor(
    private readonly folder: string,
    private readonly redact: (text: string) => string,
  ) {}

  /** Saves the content of a file. Returns false if that isn't possible. */
  async save(content: Buffer): Promise<boolean> {
    const text = content.toString('latin1');
    if (this.redact(text) !== text) return false;
    const path = join(this.folder, hashContent(content));
    try {
      const now = new Date();
      await utimes(path, now, now);
      return true;
    } catch {}
    try {
      await ensurePrivateDirectory(this.folder);
      await writePrivateFileAtomically(path, content);
      return true;
    } catch {
      return false;
    }
  }
}
