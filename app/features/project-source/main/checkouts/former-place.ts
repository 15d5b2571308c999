import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { pathExists } from '../../../../../base/node/path-exists';
import { readFileIfPresent } from '../../../../../base/node/private-file';

/** Only where the folder has a repository of its own, which moves with it. */
const fileIn = (folder: string) => join(folder, '.git', 'vostrel-folder');

const readPlace = (folder: string): Promise<string | null> =>
  readFileIfPresent(fileIn(folder)).catch(() => null);

/** A project's folder is known by this when it was moved or renamed. */
export async function notePlace(folder: string): Promise<void> {
  if ((await readPlace(folder)) === folder) return;
  await writeFileAtomically(fileIn(folder), folder, 0o600).catch(() => {});
}

/** Where the folder was as a project, if nothing is there any more. */
export async function findFormerPlace(folder: string): Promise<string | null> {
  const place = await readPlace(folder);
  return place && !(await pathExists(place)) ? place : null;
}
