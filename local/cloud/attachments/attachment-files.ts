import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writePrivateFileAtomically } from '../../../base/node/private-file';

/** The folder with a file for each attachment, named by its id. */
export function createAttachmentFileStorage(dataFolder: string, isWanted: (id: string) => boolean) {
  const folder = join(dataFolder, 'attachments');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const pathOf = (id: string) => join(folder, id);

  /** What stays because of an error goes at the next start. */
  const discard = (id: string): Promise<void> =>
    rm(pathOf(id), { force: true }).catch((error) =>
      console.warn('[cloud] An attachment could not be removed:', error),
    );

  // Drafts of a service that was killed, and files whose removal failed.
  for (const name of readdirSync(folder)) if (!isWanted(name)) void discard(name);

  return {
    discard,
    has: (id: string) => existsSync(pathOf(id)),
    read: (id: string) => readFile(pathOf(id)),
    async write(id: string, bytes: Uint8Array): Promise<void> {
      await writePrivateFileAtomically(pathOf(id), bytes);
      if (!isWanted(id)) await discard(id);
    },
  };
}
