import { runHostOperation } from '../services/cloud/host-operations/run-host-operation';
import { branchPullRequest } from './branch-pull-request';
import { createRepositoryPullRequestReader } from './repository-pull-requests';

/** Reads, makes and merges pull requests through the computer that a conversation works on. */
export const hostPullRequests = {
  ...createRepositoryPullRequestReader(runHostOperation),
  ...branchPullRequest,
};
