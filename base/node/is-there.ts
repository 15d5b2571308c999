import { access } from 'node:fs/promises';

/** False also for what this user may not see. */
export const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
