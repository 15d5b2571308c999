/*
 * Wires the account's GitHub connection together and exposes it to git commands and to the
 * renderer. One credentials object and one integration are created over the same session, and the
 * integration gets the credentials so that a disconnect can clear them. `connection` is a narrower
 * view of that integration and its commands for services that work on clones. The two services at
 * the end depend on the finished `github` service: one registers a git environment provider, the
 * other the IPC handlers. Both hold only the clean-up function they got at registration, and
 * closing them calls it.
 */
import { registerGitEnvironmentProvider } from '../../../base/node/git';
import { loadBrowserFavicon } from '../../features/browser-workspace/main/browser-favicons';
import { githubChannels } from '../../features/project-source/contract/github';
import type { GitHubAccess } from '../../features/project-source/main/checkouts/github-connection';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import { GitHubConnectionStore } from '../../features/project-source/main/custody/github/connection-store';
import { setupGitHubIntegrationIpc } from '../../features/project-source/main/custody/github/github-channels';
import { createGitHubCommands } from '../../features/project-source/main/custody/github/github-commands';
import type { GitHubIntegration } from '../../features/project-source/main/custody/github/github-integration';
import { GitHubIntegrationService } from '../../features/project-source/main/custody/github/github-integration-service';
import { GitHubProjectCredentials } from '../../features/project-source/main/custody/github/project-credentials';
import {
  closeRepositoryApplications,
  getGitHubRepositoryClient,
} from '../../features/project-source/main/custody/repository-application';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { sendToRenderer } from '../window/send-to-renderer';
import type { ProjectClient } from './project-client';
import type { AgentRepositories } from './repositories';
import { getProofOfRuntimeIdentity } from './runtime-identity-proof';
import type { Service } from './service';

export interface GitHub {
  integration: GitHubIntegration;
  /**
   * The same instance that the integration holds, so clearing it on disconnect takes effect for
   * everyone who uses this field.
   */
  credentials: GitHubProjectCredentials;
  /** GitHub access, shared by all services that use local clones of repositories. */
  connection: GitHubAccess;
}

/** The account's connection to GitHub. */
export const github: Service<
  GitHub,
  {
    agentRepositories: AgentRepositories;
    backendLifecycle: BackendLifecycle<Backend>;
    custodyClient: ForgeCustodyClient;
    projectCalls: ProjectClient;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell, apiBaseUrl, userDataPath, mainWindow }, services) {
    const { backendLifecycle, custodyClient, projectCalls, sessionSupervisor } = services;
    // Both entries are functions, so the account and the token are read from the session at each
    // call and not fixed when the service is created. The credentials get these fields spread
    // among their own options, while the integration gets the whole object.
    const backend = {
      apiBaseUrl,
      getAccountId: () => resolveAccountId(sessionSupervisor.getAccessToken()),
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
    };
    const credentials = new GitHubProjectCredentials({
      ...backend,
      // Looks up the backend at the time of the call, because there may be none while this service
      // is being created.
      getRuntimeProof: () => getProofOfRuntimeIdentity(backendLifecycle.current()),
      listProjects: projectCalls.listProjects,
    });
    const integration = new GitHubIntegrationService({
      backend,
      store: new GitHubConnectionStore(userDataPath, createSealedSecrets(shell.secrets)),
      credentials,
      homeFolder: shell.application.homeFolder(),
      openUrl: shell.opener.openUrl,
      focusWindow: mainWindow.focus,
      loadPicture: (url) => loadBrowserFavicon(url, { images: shell.images, fetch }),
      isManagedSourceAvailable: async () => (await custodyClient.currentCapability()).enabled,
      // The current window is looked up for every event, here and in the callbacks below, so a
      // message goes to the window that exists at that moment.
      onSourceProviderChanged: (provider) =>
        sendToRenderer(mainWindow.current(), githubChannels.githubSourceProviderChanged, provider),
      onDeviceApproval: (approval) =>
        sendToRenderer(mainWindow.current(), githubChannels.githubDeviceApproval, approval),
      // The two closing calls are started but not awaited, so the credentials are cleared and the
      // renderer is told without waiting for them to finish. When the renderer gets the message,
      // repository work may therefore still be closing down. `agentRepositories` is read here, at
      // the time of the disconnect, and not while `create` runs.
      onDisconnectCommitted() {
        void services.agentRepositories.host.dispose();
        void closeRepositoryApplications();
        credentials.clear();
        sendToRenderer(mainWindow.current(), githubChannels.githubDisconnectCommitted);
      },
    });
    const commands = createGitHubCommands(integration, getGitHubRepositoryClient);
    const connection: GitHubAccess = {
      generation: integration.generation,
      account: integration,
      commands,
      repositoryToken: integration.repositoryLookupToken,
      // Shortcut for a single address: it wraps the address in a list and fixes the purpose to
      // `read`. Code that needs several addresses or another purpose has to go through `commands`.
      commandEnvironment: (base, address, repositoryId) =>
        commands.githubCommandEnvironment([address], { base, purpose: 'read', repositoryId }),
    };
    return { integration, credentials, connection };
  },
};

/** Provides GitHub credentials to the git commands that the application runs. */
export const githubCommandSignIn: Service<Unsubscribe, { github: GitHub }> = {
  // The provider is passed as a bare function, so it must work without `commands` as its receiver.
  create: (_context, { github }) =>
    registerGitEnvironmentProvider(github.connection.commands.githubGitCommandEnvironment),
  close: (uninstall) => uninstall(),
};

export const githubRequests: Service<Unsubscribe, { github: GitHub }> = {
  create: ({ shell }, { github }) =>
    setupGitHubIntegrationIpc(shell.channels, github.integration, github.credentials),
  close: (cleanUp) => cleanUp(),
};
