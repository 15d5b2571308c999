import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { pathExists } from '../../../../../base/node/path-exists';
import { readFileIfPresent } from '../../../../../base/node/private-file';

/**
 * Returns the file in which a project folder's path is recorded. It is inside the `.git` folder, so it is moved
 * together with the project.
 */
const getLocationFile = (folder: string) => join(folder, '.git', 'vostrel-folder');

const readLocation = (folder: string): Promise<string | null> =>
  readFileIfPresent(getLocationFile(folder)).catch(() => null);

/** Records a project folder's path, so that the folder is recognized after it was moved or renamed. */
export async function saveProjectPathInGitFolder(projectFolder: string): Promise<void> {
  if ((await readLocation(projectFolder)) === projectFolder) return;
  await writeFileAtomically(getLocationFile(projectFolder), projectFolder, 0o600).catch(() => {});
}

/** Returns the path that a project folder had before it was moved, or null if it wasn't moved. */
export async function findFormerProjectPath(folder: string): Promise<string | null> {
  const recordedPath = await readLocation(folder);
  return recordedPath && !(await pathExists(recordedPath)) ? recordedPath : null;
}
