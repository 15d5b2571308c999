import { realpath } from 'node:fs/promises';
import { relative, resolve, sep } from 'node:path';
import { recordOrEmpty } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { readFileStatus } from '../../../base/node/file-status';
import {
  getDependencyNames,
  readPackageManifest,
} from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';

/** The error message of Node.js for a missing file or folder. */
const FILE_NOT_FOUND = /ENOENT: no such file or directory, \w+ '([^'\n]+)'/g;
const ENVIRONMENT_FILE_NOT_FOUND = /^node: (\S+): not found$/m;
/**
 * The error message of Node.js if the file to start is missing. An empty `requireStack` means that no other file has
 * imported it.
 */
const START_FILE_NOT_FOUND = /Cannot find module '([^'\n]+)'\n(?:.*\n)*?\s*requireStack: \[\]/;

/**
 * Advises the user if the program that the "start" script runs is missing, because it wasn't built or is in another
 * folder.
 */
export async function adviseOnMissingBuild(folder: string, log: string): Promise<string | null> {
  const [, program] = START_FILE_NOT_FOUND.exec(log) ?? [];
  if (!program) return null;
  const path = relative(await realpath(folder), program);
  // AdonisJS builds the app into this folder, where it also has to be started.
  if (await readFileStatus(resolve(folder, 'build', path))) {
    return `The build writes “${path}” to the folder “build”. In package.json, change the "start" script to "cd build && node ${path}".`;
  }
  const manifest = await readPackageManifest(getProjectFiles(folder));
  return getDependencyNames(manifest).includes('typescript') &&
    !hasText(recordOrEmpty(manifest?.scripts).build)
    ? `“${path}” must be built first. Add "build": "tsc" to the scripts in package.json.`
    : null;
}

/** Advises the user if an app ended because it needs a file or folder that wasn't published. */
export async function adviseOnMissingFile(folder: string, log: string): Promise<string | null> {
  const [, environment] = ENVIRONMENT_FILE_NOT_FOUND.exec(log) ?? [];
  if (environment) {
    return `The file ${environment} is not published. Remove it from the "start" script, and add its variables without their values to .env.example. Vostrel then asks for the values when you publish again.`;
  }
  const missingPath = [...log.matchAll(FILE_NOT_FOUND)].at(-1)?.[1];
  if (!missingPath) return null;
  const root = await realpath(folder);
  const path = resolve(root, missingPath);
  if (!isPathInsideRoot(root, path)) return null;
  const names = relative(root, path).split(sep);
  if (names.includes('node_modules')) return null;
  for (const [index] of names.entries()) {
    const partialPath = names.slice(0, index + 1).join('/');
    if (await readFileStatus(resolve(root, partialPath))) continue;
    return `The app needs “${partialPath}”, which was not published, because it is an empty folder or listed in .gitignore. Create it when the app starts, or add a file such as .gitkeep to the folder.`;
  }
  return null;
}
