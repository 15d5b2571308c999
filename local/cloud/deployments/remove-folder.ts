import { removeTree } from '../../../base/node/remove-tree';

/** An app may have locked what lies in it: then it stays, and keeps nothing else from going on. */
export const removeFolder = (folder: string): Promise<void> =>
  removeTree(folder).catch((error) =>
    console.error('[deployments] a folder could not be removed', error),
  );
