import { access } from 'node:fs/promises';
import { succeeds } from '../common/succeeds';

/** False also for what this user may not see. */
export const isThere = (path: string): Promise<boolean> => succeeds(access(path));
