import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writePrivateFileAtomically } from '../../../base/node/private-file';

/** Manages the files of attachments in one folder. The file name is the attachment's ID. */
export function createAttachmentFileStorage(
  dataFolder: string,
  isStoredAttachment: (id: string) => boolean,
) {
  const folder = join(dataFolder, 'attachments');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const pathOf = (id: string) => join(folder, id);

  /** Deletes the file of an attachment. If that fails, the service deletes it at its next start. */
  const discard = (id: string): Promise<void> =>
    rm(pathOf(id), { force: true }).catch((error) =>
      console.warn('[cloud] An attachment could not be removed:', error),
    );

  for (const name of readdirSync(folder)) if (!isStoredAttachment(name)) void discard(name);

  return {
    discard,
    has: (id: string) => existsSync(pathOf(id)),
    read: (id: string) => readFile(pathOf(id)),
    async write(id: string, bytes: Uint8Array): Promise<void> {
      await writePrivateFileAtomically(pathOf(id), bytes);
      // The attachment may have been deleted while its file was being written.
      if (!isStoredAttachment(id)) await discard(id);
    },
  };
}
