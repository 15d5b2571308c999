/*
 * Follows symbolic links, and throws errors other than a missing path.
 */
import { statSync } from 'node:fs';
import { isNotFoundError } from './file-status';

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch (error) {
    if (isNotFoundError(error)) return false;
    throw error;
  }
}
