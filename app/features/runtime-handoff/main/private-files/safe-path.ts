import type { Stats } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { readFileStatus } from '../../../../../base/node/file-status';
import { throwHandoffError } from '../source/handoff-error';
import { isOwnedByUser } from './owned-file';

const MAX_PROJECT_SECRET_FILES = 128;
const LONGEST_PATH = 1024;

export const TOO_MANY_FILES =
  'The encrypted project-file inventory allows at most 128 distinct files; case or Unicode aliases are not allowed.';

// biome-ignore lint/suspicious/noControlCharactersInRegex: a line break would split the path into two ignore rules
const FORBIDDEN = /[\\:\x00-\x1f\x7f]/;

const isPlainName = (part: string) =>
  part !== '' &&
  part !== '.' &&
  part !== '..' &&
  part.toLowerCase() !== '.git' &&
  !FORBIDDEN.test(part);

export const isWithinFileCountLimit = (paths: readonly string[]): boolean =>
  paths.length <= MAX_PROJECT_SECRET_FILES;

/** Throws unless each path is valid for a file in the project, and no two paths can refer to the same file. */
export function validateProjectSecretPaths(paths: readonly string[]): void {
  const keys = new Set(paths.map((path) => path.normalize('NFC').toLowerCase()));
  if (!isWithinFileCountLimit(paths) || keys.size < paths.length) throwHandoffError(TOO_MANY_FILES);
  const isFine = (path: string) =>
    path.length <= LONGEST_PATH && !isAbsolute(path) && path.split('/').every(isPlainName);
  if (!paths.every(isFine)) {
    throwHandoffError(
      'Project secret paths must stay inside the project and outside Git metadata.',
    );
  }
}

/** Yields the file status of the base folder and of each part of the path, until one of them doesn't exist. */
export async function* walkPath(
  base: string,
  path: string,
): AsyncGenerator<{ status: Stats; isLast: boolean }> {
  const parts = path.split('/');
  let currentPath = base;
  for (let depth = 0; depth <= parts.length; depth += 1) {
    const status = await readFileStatus(currentPath);
    if (!status) return;
    yield { status, isLast: depth === parts.length };
    currentPath = join(currentPath, parts[depth] ?? '');
  }
}

/**
 * Returns the full path of a file. Throws if the path leads through a symbolic link or a folder of another user. Call
 * this again after each asynchronous operation, because someone could have changed the path in the meantime.
 */
export async function safePath(base: string, path: string): Promise<string> {
  validateProjectSecretPaths([path]);
  for await (const { status, isLast } of walkPath(base, path)) {
    if (status.isSymbolicLink()) {
      throwHandoffError('Secret files and their directories cannot use symbolic links.');
    }
    if (!isOwnedByUser(status)) {
      throwHandoffError(
        'Project secret files and directories must be owned by the current workspace user.',
      );
    }
    if (!isLast && !status.isDirectory())
      throwHandoffError('A secret parent path is not a directory.');
  }
  return join(base, path);
}
