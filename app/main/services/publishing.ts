/*
 * Connects publishing to its two users, the window and the agents. `publisherOptions` builds one
 * set of options, and both `publishingRequests` and `deploymentTools` pass it to
 * `publishCurrentWorkspace`, so the same token source and folder check apply to both. The window's
 * requests arrive through channels that wait for the project folders; an agent's calls arrive
 * through an adapter with a signal that can cancel them. The two differ if it can't be determined
 * whether a project is on GitHub: the window's plan assumes that it is, while the tool passes the
 * error on.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { publishingChannels } from '../../features/project-source/contract/publishing';
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import {
  createDeploymentToolDefinitions,
  DeploymentToolAdapter,
} from '../../features/project-source/main/deployments/deployment-tool';
import { prepareGithubDeployment } from '../../features/project-source/main/deployments/github-installation';
import {
  publishCurrentWorkspace,
  tryCreatePublishPlan,
} from '../../features/project-source/main/deployments/publish-current-workspace';
import { isPublishedToGitHub } from '../../features/project-source/main/deployments/published-project';
import type { DeploymentPublisherOptions } from '../../features/project-source/main/deployments/publisher-options';
import { registerProjectRepository } from '../../features/project-source/main/github-sync/register-project-repository';
import { delayRequestsUntilProjectFoldersAreLoaded } from '../../features/project-source/main/roots/account-folders';
import type { PullRequestService } from '../../features/project-source/main/workspace/observation/pull-requests';
import type { Unsubscribe } from '../../shell';
import type { DesktopToolGroup } from '../backend/desktop-tools';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import type { Conversations } from './backend';
import type { GitHub } from './github';
import type { ProjectFolderServices } from './projects';
import type { Service } from './service';

/** The settings and functions for publishing a project. They are the same for users and for agents. */
export const publisherOptions: Service<
  DeploymentPublisherOptions,
  ProjectFolderServices & {
    checkoutServices: CheckoutServices;
    github: GitHub;
    managedGitConnection: GetManagedGitConnection;
    pullRequests: PullRequestService;
    sessionStorage: SessionStorage;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  // This object is created once and used for later publishing, so whatever can change in the
  // meantime is a function: the token, the device ID and the check for registered folders.
  create: ({ shell, apiBaseUrl }, services) => ({
    apiBaseUrl,
    isProjectRootRegistered: services.projectRoots.isRegistered,
    getAccessToken: () => accessTokenForRequest(services.sessionSupervisor),
    getDeviceId: services.sessionStorage.getMachineId,
    openExternal: shell.opener.openUrl,
    getSourceStorageProvider: services.github.integration.sourceProvider,
    getManagedGitConnection: services.managedGitConnection,
    commands: services.github.connection.commands,
    pullRequests: services.pullRequests,
    // The publisher passes the project first, but `registerProjectRepository` takes the repository
    // first. `assertCurrent` and `github` come after the spread so that they take precedence; the
    // checkout services already contain a `github`, which is the same connection.
    registerRepository: (project, repository, assertCurrent) =>
      registerProjectRepository(repository, project, {
        ...services.checkoutServices,
        assertCurrent,
        github: services.github.connection,
      }),
  }),
};

/** Handles the window's requests to publish a project. */
export const publishingRequests: Service<
  Unsubscribe,
  ProjectFolderServices & { publisherOptions: DeploymentPublisherOptions }
> = {
  create({ shell }, { projectAccess, publisherOptions }) {
    // Before the folders are loaded, `isProjectRootRegistered` could return false for a folder
    // that belongs to the account, so requests wait.
    const channels = delayRequestsUntilProjectFoldersAreLoaded(
      shell.channels,
      projectAccess.folders,
    );
    // Collects what each `handle` call returns. A handler that isn't added here would stay
    // installed after the service is closed.
    const cleanUps = new CleanUps();
    cleanUps.add(
      channels.handle(publishingChannels.publishWorkspace, (_sender, request) =>
        publishCurrentWorkspace(request, publisherOptions),
      ),
      channels.handle(publishingChannels.lookBeforePublish, (_sender, path, baseBranch, id) => {
        // Treats a failed check as “already sent”, so that, for example, a lost connection doesn't
        // make the whole plan fail.
        const isSent = (checkout: string) =>
          isPublishedToGitHub(id, checkout, publisherOptions).catch(() => true);
        // Adds `isSent` to a copy because it is tied to the `id` of this request, while
        // `publisherOptions` is shared by all of them.
        return tryCreatePublishPlan(path, baseBranch, { ...publisherOptions, isSent });
      }),
      channels.handle(publishingChannels.prepareGitHubDeployment, (_sender, request) =>
        prepareGithubDeployment(request, publisherOptions),
      ),
    );
    return cleanUps.run;
  },
  close: (cleanUp) => cleanUp(),
};

/** The tools that let agents publish a project. */
export const deploymentTools: Service<
  DesktopToolGroup,
  { conversations: Conversations; publisherOptions: DeploymentPublisherOptions }
> = {
  create(_context, services) {
    const adapter = new DeploymentToolAdapter({
      getConversation: (id, signal) =>
        services.conversations.calls.fetchConversationForPromptContext(id, signal),
      // Has no fallback, unlike `isSent` above: if the check fails, the adapter receives the
      // rejection.
      isSentToGitHub: (projectId, path) =>
        isPublishedToGitHub(projectId, path, services.publisherOptions),
      // Passes the signal on, so a canceled tool call can also stop the publishing. The window's
      // handler calls the same function without a signal.
      publish: (request, signal) =>
        publishCurrentWorkspace(request, services.publisherOptions, signal),
    });
    // `execute` is taken off the adapter here, so it must not depend on being called as a method
    // of that object.
    return { definitions: createDeploymentToolDefinitions, execute: adapter.execute };
  },
};
