import { CloudError } from '../../area';

/**
 * Creates the error for a pull request that has changed or can't be merged. Clients ask the user to look at it again.
 */
export const conflict = (code: string, message: string) => new CloudError(409, code, message);

export const unprocessable = (code: string, message: string) => new CloudError(422, code, message);

export const headMoved = () =>
  conflict('head_moved', 'The branch has changed since then. Look at it again, then merge.');

export const baseMoved = (base: string) =>
  conflict('base_moved', `"${base}" has changed meanwhile. Look at the result, then merge.`);

export const diskFull = () => conflict('disk_full', 'The disk is full. Make room, then try again.');
