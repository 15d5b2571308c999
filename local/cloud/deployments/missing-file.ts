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

/** As Node.js says it. */
const NOT_THERE = /ENOENT: no such file or directory, \w+ '([^'\n]+)'/g;
const NO_ENVIRONMENT_FILE = /^node: (\S+): not found$/m;
/** The program itself, and not a part of it. */
const NO_PROGRAM = /Cannot find module '([^'\n]+)'\n(?:.*\n)*?\s*requireStack: \[\]/;

/** Says how to get the program that the "start" script runs, if it is missing. */
export async function adviseOnMissingBuild(folder: string, log: string): Promise<string | null> {
  const [, program] = NO_PROGRAM.exec(log) ?? [];
  if (!program) return null;
  const path = relative(await realpath(folder), program);
  // AdonisJS builds an app that has to run in its own folder.
  if (await readFileStatus(resolve(folder, 'build', path))) {
    return `The build puts “${path}” into the folder “build”: write "start": "cd build && node ${path}" into the scripts of package.json.`;
  }
  const manifest = await readPackageManifest(getProjectFiles(folder));
  return getDependencyNames(manifest).includes('typescript') &&
    !hasText(recordOrEmpty(manifest?.scripts).build)
    ? `“${path}” has to be built first: write "build": "tsc" into the scripts of package.json.`
    : null;
}

/** What to write where an app ended since it looks for something that only its author's own folder has. */
export async function adviseOnMissingFile(folder: string, log: string): Promise<string | null> {
  const [, environment] = NO_ENVIRONMENT_FILE.exec(log) ?? [];
  if (environment) {
    return `The file ${environment} is not published: take it out of the "start" script, and write the names of its values into the file .env.example. The next publish then asks for them.`;
  }
  const named = [...log.matchAll(NOT_THERE)].at(-1)?.[1];
  if (!named) return null;
  const root = await realpath(folder);
  const path = resolve(root, named);
  if (!isPathInsideRoot(root, path)) return null;
  const names = relative(root, path).split(sep);
  if (names.includes('node_modules')) return null;
  for (const [index] of names.entries()) {
    const place = names.slice(0, index + 1).join('/');
    if (await readFileStatus(resolve(root, place))) continue;
    return `It looks for “${place}”, which was not published: git leaves out empty folders, and what .gitignore names. Have the app make it where it is missing, or put a file such as .gitkeep into the folder.`;
  }
  return null;
}
