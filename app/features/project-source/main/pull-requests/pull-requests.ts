/*
 * Sends each pull request operation to the service that hosts the checkout's repository. The host
 * is looked up again for each call, so nothing is remembered between calls. Most operations are
 * passed on unchanged; a merge also updates the local project folder afterwards and adapts the
 * message to who asked for it.
 */
import { createIpcFailure } from '../../../../shared/ipc-failure';
import { findPullRequestHost } from '../custody/pull-request-host';
import { recordBranchToPull } from '../merged-work/pending-updates';
import {
  describeProjectFolderUpdate,
  updateProjectFolder,
} from '../merged-work/update-project-folder';
import { HOSTED_ELSEWHERE, type PullRequestService } from '../workspace/observation/pull-requests';

const PULL_LATER = 'After the merge, run git pull in your project folder.';

/**
 * Creates the functions for the pull requests of all checkouts. They use GitHub or Vostrel Git, depending on where the
 * code is stored.
 */
export function createPullRequestService(hosts: {
  vostrel: PullRequestService;
  github: PullRequestService;
}): PullRequestService {
  // Null stands for a repository hosted elsewhere. Any other custody value is used directly as a
  // key of `hosts`, so the names there must match those values.
  const findHost = async (checkout: string): Promise<PullRequestService | null> => {
    const custody = await findPullRequestHost(checkout);
    return custody === 'elsewhere' ? null : hosts[custody];
  };
  // For operations that make no sense without a host. The two lookups use `findHost` instead and
  // answer null, and `create` returns a failure, so those three don't throw for a repository
  // hosted elsewhere.
  const hostOf = async (checkout: string): Promise<PullRequestService> => {
    const host = await findHost(checkout);
    if (host) return host;
    throw new Error('Open the pull requests on the website that hosts this repository.');
  };

  return {
    async lookUp(checkout, branch) {
      const host = await findHost(checkout);
      return host?.lookUp(checkout, branch) ?? null;
    },
    async findMerged(checkout, branch) {
      const host = await findHost(checkout);
      return host?.findMerged(checkout, branch) ?? null;
    },
    readMergeState: async (checkout, request) =>
      (await hostOf(checkout)).readMergeState(checkout, request),
    async create(checkout, request) {
      const host = await findHost(checkout);
      return host ? host.create(checkout, request) : createIpcFailure(HOSTED_ELSEWHERE);
    },
    async merge(checkout, request) {
      const host = await hostOf(checkout);
      const result = await host.merge(checkout, request);
      // A failed merge leaves the project folder untouched.
      if (!result.success) return result;
      const { isForGuest } = request;
      // The host accepted the merge but hasn't completed it, so there is nothing to pull yet. A
      // guest skips this branch, gets no base below either, and so receives the host's result
      // unchanged.
      if (result.pr?.state === 'OPEN' && !isForGuest) {
        const message = `${result.message} ${PULL_LATER}`;
        return { ...result, message, hasMoreToDo: true };
      }
      // Holds the branch name only for a completed merge. Any other state, or a missing base
      // branch, gives a falsy value and ends the call without an update.
      const base = result.pr?.state === 'MERGED' && result.pr.baseBranch;
      if (!base) return result;

      // Also runs for a guest's merge, since the folder belongs to the user of this computer.
      const update = await updateProjectFolder(checkout, base);
      // The user gets the full description of the update, and `hasMoreToDo` is true exactly when
      // the folder wasn't updated.
      if (!isForGuest) {
        const message = describeProjectFolderUpdate(result.message, update);
        return { ...result, message, hasMoreToDo: !update.isUpdated };
      }
      if (update.isUpdated) return result;
      // Records that the project folder still has to be updated. The update is tried again later, and the user of this
      // computer is told if it fails again.
      await recordBranchToPull(checkout, base);
      // The guest learns only that the folder is behind. The reason stays out of the message, and
      // `hasMoreToDo` isn't set, because the guest can't act on it.
      return { ...result, message: `${result.message} The host’s project folder was not updated.` };
    },
    review: async (checkout, checkpoint) => (await hostOf(checkout)).review(checkout, checkpoint),
    list: async (checkout, numbers) => (await hostOf(checkout)).list(checkout, numbers),
    readDetails: async (checkout, number) => (await hostOf(checkout)).readDetails(checkout, number),
    readFiles: async (checkout, number) => (await hostOf(checkout)).readFiles(checkout, number),
  };
}
