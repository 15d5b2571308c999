import { realpath } from 'node:fs/promises';
import { relative, resolve, sep } from 'node:path';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { readFileStatus } from '../../../base/node/file-status';
import {
  getDependencyNames,
  readPackageManifest,
} from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** Matches the error message of Node.js for a missing file or folder. */
const FILE_NOT_FOUND = /ENOENT: no such file or directory, \w+ '([^'\n]+)'/g;
const ENVIRONMENT_FILE_NOT_FOUND = /^node: (\S+): not found$/m;
/**
 * Matches the error message of Node.js if the file to start is missing. An empty `requireStack` means that no other
 * file has imported it.
 */
const START_FILE_NOT_FOUND = /Cannot find module '([^'\n]+)'\n(?:.*\n)*?\s*requireStack: \[\]/;

/**
 * Advises the user if the program that the "start" script runs is missing, because it wasn't built or is in another
 * folder.
 */
export async function adviseOnMissingBuild(folder: string, log: string): Promise<string | null> {
  const program = START_FILE_NOT_FOUND.exec(log)?.[1];
  if (!program) return null;
  const path = relative(await realpath(folder), program);
  // AdonisJS puts the built app into the `build` folder, and the app must be started from there.
  if (await readFileStatus(resolve(folder, 'build', path))) {
    return `The build writes “${path}” to the folder “build”. In package.json, change the "start" script to "cd build && node ${path}".`;
  }
  const manifest = await readPackageManifest(getProjectFiles(folder));
  const usesTypeScript = getDependencyNames(manifest).includes('typescript');
  const hasBuildScript = hasText(getRecordOrEmptyObject(manifest?.scripts).build);
  if (!usesTypeScript || hasBuildScript) return null;
  return `“${path}” must be built first. Add "build": "tsc" to the scripts in package.json.`;
}

/**
 * Returns the part of a path up to and including the first folder or file that doesn't exist. Returns null if the whole
 * path exists.
 */
async function findMissingPart(root: string, path: string): Promise<string | null> {
  let existingPart = '';
  for (const name of path.split(sep)) {
    const part = existingPart ? `${existingPart}/${name}` : name;
    if (!(await readFileStatus(resolve(root, part)))) return part;
    existingPart = part;
  }
  return null;
}

/** Advises the user if an app ended because it needs a file or folder that wasn't published. */
export async function adviseOnMissingFileError(
  appFolder: string,
  appLog: string,
): Promise<string | null> {
  const environmentFile = ENVIRONMENT_FILE_NOT_FOUND.exec(appLog)?.[1];
  if (environmentFile) {
    return `The "start" script uses ${environmentFile}, but Vostrel doesn’t publish that file. Remove it from the script, and add its variable names, without values, to .env.example. Vostrel will ask for the values when you publish again.`;
  }

  const lastError = [...appLog.matchAll(FILE_NOT_FOUND)].at(-1);
  const pathInError = lastError?.[1];
  if (!pathInError) return null;
  const root = await realpath(appFolder);
  const fullPath = resolve(root, pathInError);
  if (!isPathInsideRoot(root, fullPath)) return null;
  const path = relative(root, fullPath);
  if (path.split(sep).includes('node_modules')) return null;

  const missingPart = await findMissingPart(root, path);
  if (!missingPart) return null;
  return `The app needs “${missingPart}”, which was not published, because it is an empty folder or listed in .gitignore. Change the app so that it creates “${missingPart}” when it starts, or add a file such as .gitkeep to the folder.`;
}
