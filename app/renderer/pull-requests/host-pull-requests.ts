import { runHostOperation } from '../services/cloud/host-operations/run-host-operation';
import { branchPullRequest } from './branch-pull-request';
import { createRepositoryPullRequestReader } from './repository-pull-requests';

/** Reads, creates and merges pull requests through the computer that runs a conversation. */
export const hostPullRequests = {
  ...createRepositoryPullRequestReader(runHostOperation),
  ...branchPullRequest,
};
