import { statSync } from 'node:fs';
import { isNothingThere } from './status-of';

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch (error) {
    if (isNothingThere(error)) return false;
    throw error;
  }
}
