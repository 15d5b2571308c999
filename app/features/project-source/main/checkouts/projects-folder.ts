import { mkdir } from 'node:fs/promises';
import type { CreatedProjectFolder } from '../../../../shared/channels/session';

/** With the folder that the user can still open, if there is one. */
export const refuse = (
  code: string,
  error: string,
  path: string | null = null,
): CreatedProjectFolder => ({ success: false, code, error, path });

/** The folder in which all new projects lie. */
export async function makeProjectsFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true }).catch((error) => {
    // A file in its place must not read as a project that is there already.
    throw error.code === 'EEXIST' ? new Error(error.message) : error;
  });
}
