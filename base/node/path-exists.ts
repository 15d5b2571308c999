import { access } from 'node:fs/promises';
import { succeeds } from '../common/succeeds';

/** Returns whether something exists at the path. Also returns false if this user has no access to it. */
export const pathExists = (path: string): Promise<boolean> => succeeds(access(path));
