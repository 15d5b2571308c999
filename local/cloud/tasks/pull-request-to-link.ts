/*
 * Turns a repository name and a number into the link that a task stores, or throws an error with
 * status 422. It first settles on one repository, then looks up the pull request if the project's
 * hosted repository was chosen. For GitHub, it checks only the form of the name and builds the
 * address, without asking GitHub.
 */
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { isRepositoryName } from '../../../base/common/repository-name';
import type { PullRequestStore } from '../git-host/pull-requests/pull-request-store';
import { getHostedRepositoryName } from '../git-host/pull-requests/records';
import { repositoryName } from '../projects/project-record';
import type { ProjectRow } from '../projects/project-store';
import { CloudError } from '../service-module';
import type { NewLink } from './task-store';

const refuse = (message: string) => new CloudError(422, 'invalid_pull_request', message);

/**
 * Finds the pull request that a user wants to link to a task. Without a repository's name, searches the project's own
 * repository.
 */
export function findPullRequestToLink(
  project: ProjectRow,
  givenRepository: string | null,
  number: number,
  hostedPullRequests: Pick<PullRequestStore, 'read'>,
): NewLink {
  const ownRepository = getHostedRepositoryName(project.id);
  // `||` also skips an empty name, so an empty field counts as no repository.
  const repository = givenRepository || repositoryName(project) || ownRepository;
  // Compares after the defaults are applied, so entering the hosted name by hand leads to the same
  // lookup.
  if (repository === ownRepository) {
    if (!hostedPullRequests.read(project.id, number)) {
      throw refuse(`This project has no pull request #${number} on Vostrel’s own Git server.`);
    }
    return { provider: 'vostrel', repository, number, url: null };
  }
  if (!isRepositoryName(repository)) {
    throw refuse('Enter the repository as owner/name, such as "ann/notes".');
  }
  const { host } = getGitHubAddresses(process.env);
  const url = `https://${host}/${repository}/pull/${number}`;
  return { provider: 'github', repository, number, url };
}
