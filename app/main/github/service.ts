/*
 * Assembles the GitHub connection from the session, the backend and the main window. `github`
 * creates the project credentials first and passes them to the integration, so both work on the
 * same object. Events of the integration are forwarded to the window as channel messages.
 * `githubRequests` depends on that pair and opens the channels through which requests come in.
 */
import { githubChannels } from '../../features/project-source/contract/github';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import { GitHubConnectionStore } from '../../features/project-source/main/custody/github/connection-store';
import { setupGitHubIntegrationIpc } from '../../features/project-source/main/custody/github/github-channels';
import type { GitHubIntegration } from '../../features/project-source/main/custody/github/github-integration';
import { GitHubIntegrationService } from '../../features/project-source/main/custody/github/github-integration-service';
import { GitHubProjectCredentials } from '../../features/project-source/main/custody/github/project-credentials';
import { closeRepositoryApplications } from '../../features/project-source/main/host-actions/repository-application';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import type { ProjectCalls } from '../projects/project-calls';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { Service } from '../start/service';
import { sendToRenderer } from '../window/send-to-renderer';
import { readRuntimeProof } from './runtime-proof';

export interface GitHub {
  integration: GitHubIntegration;
  credentials: GitHubProjectCredentials;
}

/** The account's connection to GitHub. */
export const github: Service<
  GitHub,
  {
    backendLifecycle: BackendLifecycle<Backend>;
    custodyClient: ForgeCustodyClient;
    projectCalls: ProjectCalls;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell, apiBaseUrl, userDataPath, mainWindow }, services) {
    const { backendLifecycle, custodyClient, projectCalls, sessionSupervisor } = services;
    // Account and token are functions, not values, so each use sees the current session, even
    // after another user has signed in.
    const backend = {
      apiBaseUrl,
      getAccountId: () => resolveAccountId(sessionSupervisor.getAccessToken()),
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
    };
    const credentials = new GitHubProjectCredentials({
      ...backend,
      // The backend is looked up at each call, so the proof is read from the one that is current
      // then, not from the one at creation.
      getRuntimeProof: () => readRuntimeProof(backendLifecycle.current()),
      listProjects: projectCalls.listProjects,
    });
    const integration = new GitHubIntegrationService({
      backend,
      store: new GitHubConnectionStore(userDataPath, createSealedSecrets(shell.secrets)),
      credentials,
      homeFolder: shell.application.homeFolder(),
      openUrl: shell.opener.openUrl,
      focusWindow: mainWindow.focus,
      // Always answers null, so the integration gets no picture from here.
      loadPicture: async () => null,
      // Asks the custody client each time. If that request fails, the error goes to the
      // integration instead of counting as `false`.
      isManagedSourceAvailable: async () => (await custodyClient.currentCapability()).enabled,
      // The window is looked up when the event occurs, because the current one may differ from the
      // one at creation.
      onSourceProviderChanged: (provider) =>
        sendToRenderer(mainWindow.current(), githubChannels.githubSourceProviderChanged, provider),
      onDeviceApproval: (approval) =>
        sendToRenderer(mainWindow.current(), githubChannels.githubDeviceApproval, approval),
      // Closing the repository applications is only started, not awaited, so it cannot delay the
      // rest. The credentials are cleared before the window is told, so that requests it sends in
      // response do not find the old ones.
      onDisconnectCommitted() {
        void closeRepositoryApplications();
        credentials.clear();
        sendToRenderer(mainWindow.current(), githubChannels.githubDisconnectCommitted);
      },
    });
    return { integration, credentials };
  },
};

export const githubRequests: Service<Unsubscribe, { github: GitHub }> = {
  create: ({ shell }, { github }) =>
    setupGitHubIntegrationIpc(shell.channels, github.integration, github.credentials),
  // Receives what `create` returned, the function that undoes the channel setup.
  close: (cleanUp) => cleanUp(),
};
