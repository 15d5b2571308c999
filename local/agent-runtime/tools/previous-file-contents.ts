import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { hashContent } from './seen-files';

/** Keeps what files held before an agent changed them, each content once, under its hash. */
export class PreviousFileContents {
  constructor(
    private readonly folder: string,
    /** Nothing secret may lie on the disk. */
    private readonly redact: (text: string) => string,
  ) {}

  /** False when the content cannot be kept. */
  async save(content: Buffer): Promise<boolean> {
    const text = content.toString('latin1');
    if (this.redact(text) !== text) return false;
    const path = join(this.folder, hashContent(content));
    try {
      const now = new Date();
      await utimes(path, now, now);
      return true;
    } catch {
      // Not there yet.
    }
    try {
      await ensurePrivateDirectory(this.folder);
      await writePrivateFileAtomically(path, content);
      return true;
    } catch {
      return false;
    }
  }
}
