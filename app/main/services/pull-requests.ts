/*
 * Builds one pull request service from two, one for Vostrel Git and one for GitHub. Both get the
 * same `writing` functions, so drafts and commit identities come from the same source on either
 * host. They differ in how they reach the host: the Vostrel Git part uses the cloud service's
 * address, an access token and a connector for the checkout, while the GitHub part uses the
 * commands of the GitHub connection.
 */
import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import type { PullRequestDraftServices } from '../../features/project-source/main/pull-requests/commit-for-pr';
import { createGitHubPullRequestService } from '../../features/project-source/main/pull-requests/github/github-pull-requests';
import { createVostrelGitPullRequestService } from '../../features/project-source/main/pull-requests/managed-pull-requests';
import { createPullRequestService } from '../../features/project-source/main/pull-requests/pull-requests';
import type { PullRequestService } from '../../features/project-source/main/workspace/observation/pull-requests';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import {
  createCommitDraftGenerator,
  createPullRequestDraftGenerator,
} from '../backend/draft-generators';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { createCommitIdentityResolver } from './git-identity';
import type { GitHub } from './github';
import type { ProjectClient } from './project-client';
import { createProjectConnector } from './project-connection';
import type { ProjectRootServices } from './projects';
import type { Service } from './service';

/** The pull requests of all projects, on GitHub and on Vostrel Git. */
export const pullRequests: Service<
  PullRequestService,
  ProjectRootServices & {
    backendLifecycle: BackendLifecycle<Backend>;
    github: GitHub;
    managedGitConnection: GetManagedGitConnection;
    projectCalls: ProjectClient;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ apiBaseUrl }, services) {
    const { backendLifecycle, projectRoots, sessionSupervisor } = services;
    // The draft generators receive `current` as a function because the backend may not exist yet
    // when this service is created, and may be a different one when a draft is needed.
    const writing: PullRequestDraftServices = {
      getAllowedProjectRoots: projectRoots.trustedValues,
      generateCommitDraft: createCommitDraftGenerator(backendLifecycle.current),
      generatePullRequestDraft: createPullRequestDraftGenerator(backendLifecycle.current),
      resolveIdentity: createCommitIdentityResolver(services),
    };
    // `connect` rejects for a project that is stored on GitHub and explains what to do about its
    // remote, so it never opens a Vostrel Git connection for such a project.
    const vostrel = createVostrelGitPullRequestService({
      apiBaseUrl,
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
      writing,
      connect: createProjectConnector(services),
    });
    const github = createGitHubPullRequestService({
      commands: services.github.connection.commands,
      writing,
    });
    return createPullRequestService({ vostrel, github });
  },
};
