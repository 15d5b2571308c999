import { CloudError } from '../../service-module';

/**
 * Creates the error for a pull request that has changed or can't be merged. Clients ask the user to look at it again.
 */
export const createConflictError = (code: string, message: string) =>
  new CloudError(409, code, message);

export const createInvalidRequestError = (code: string, message: string) =>
  new CloudError(422, code, message);

export const createHeadBranchChangedError = () =>
  createConflictError(
    'head_moved',
    'The branch has changed in the meantime. Review it again, then merge.',
  );

export const createBaseBranchChangedError = (baseBranch: string) =>
  createConflictError(
    'base_moved',
    `"${baseBranch}" has changed in the meantime. Review the pull request again, then merge.`,
  );

export const createDiskFullError = () =>
  createConflictError('disk_full', 'The disk is full. Free up some space, then try again.');
