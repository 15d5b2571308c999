import { join } from 'node:path';
import type { RuntimeApplication } from 'vostrel-sidecar-runtime/services/executables';
import { seedStackCatalog } from 'vostrel-sidecar-runtime/services/stack-catalog-init';
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import { closeRepositoryApplications } from '../../features/project-source/main/custody/repository-application';
import type { HostOperationRouter } from '../../features/project-source/main/host-actions/host-operation-router';
import type { ProjectRootRegistry } from '../../features/project-source/main/roots/project-root-registry';
import type { GitContextService } from '../../features/project-source/main/workspace/observation/git-context-service';
import type { Unsubscribe } from '../../shell';
import type { CloudServiceFailureMonitor } from '../application/cloud-service-failure';
import type { Backend } from '../backend/backend';
import { type BackendLifecycle, createBackendLifecycle } from '../backend/backend-lifecycle';
import { readBackendStatus } from '../backend/backend-status';
import {
  type AgentInstallationTracker,
  createAgentInstallationTracker,
} from '../backend/computer-setup';
import { type ConversationClient, createConversationClient } from '../backend/conversation-client';
import {
  combineDesktopToolGroups,
  type DesktopToolGroup,
  type DesktopTools,
} from '../backend/desktop-tools';
import { retryFailedPullRequestLookup } from '../backend/find-private-pull-request';
import { setupBackendWakeRecovery } from '../backend/host-actions/wake-recovery';
import {
  createRuntimeEnvironmentGetter,
  type GetRuntimeEnvironment,
  initializeBackend,
} from '../backend/initialize-backend';
import { setupMainBackendIpc } from '../backend/main-backend-ipc';
import { createPermissionPrompts, type PermissionPrompts } from '../backend/permission-prompts';
import { createHostCommandService } from '../backend/prompts/host-command-service';
import { PromptContextService } from '../backend/prompts/prompt-context-service';
import { notifyWindowThatMockedRuntimeIsReady } from '../development/mocked-runtime';
import { isMockedE2eRuntimeIpcEnabled } from '../development/switches';
import type { SidecarLogCapture } from '../diagnostics/sidecar-log-capture';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import { createBrowserTools, createPreviewTools } from './browser';
import type { AccountCredentials } from './credentials';
import type { CodeBackups } from './custody';
import type { GitHub } from './github';
import type { GoogleDrive } from './google-drive';
import type { ProjectAccess } from './projects';
import type { ProviderRuntimes } from './provider-runtimes';
import type { AgentRepositories } from './repositories';
import type { Service, StartupContext } from './service';

const runtimeApplication = ({
  shell: { application },
  userDataPath,
  isPackagedApp,
}: StartupContext): RuntimeApplication => ({
  userDataPath,
  homePath: application.homeFolder(),
  applicationPath: join(application.applicationFolder, 'app'),
  resourcesPath: application.resourcesFolder,
  isPackaged: isPackagedApp,
});

export const stackCatalog: Service<void> = {
  create: (context) => {
    seedStackCatalog(runtimeApplication(context));
  },
};

export const desktopSetup: Service<AgentInstallationTracker> = {
  create: ({ shell, mainWindow, isPackagedApp }) =>
    createAgentInstallationTracker(shell.channels, mainWindow.current, isPackagedApp),
};

export const permissions: Service<PermissionPrompts> = {
  create: ({ mainWindow }) => createPermissionPrompts(mainWindow.current),
};

/** The tools that the desktop offers to agents, in addition to those of the agent runtime. */
export const desktopTools: Service<
  DesktopTools,
  {
    agentRepositories: AgentRepositories;
    browserWorkspaces: BrowserWorkspaceService;
    deploymentTools: DesktopToolGroup;
    googleDrive: GoogleDrive;
    permissions: PermissionPrompts;
  }
> = {
  create: (_context, services) =>
    combineDesktopToolGroups(
      [
        createBrowserTools(services.browserWorkspaces),
        services.deploymentTools,
        createPreviewTools(services.browserWorkspaces),
        services.googleDrive.tools,
        services.agentRepositories.tools,
      ],
      services.permissions.toolCallConversationOwners,
    ),
};

/**
 * The environment variables for the agent runtime, such as the paths of other programs. Programs that the user installs
 * later are found only after a restart of the application.
 */
export const runtimeEnvironment: Service<
  GetRuntimeEnvironment,
  { providerRuntimes: ProviderRuntimes }
> = {
  create: (context, { providerRuntimes }) =>
    createRuntimeEnvironmentGetter(
      runtimeApplication(context),
      context.env,
      providerRuntimes.setup,
    ),
};

interface BackendNeeds {
  agentRepositories: AgentRepositories;
  browserWorkspaces: BrowserWorkspaceService;
  codeBackups: CodeBackups;
  accountCredentials: AccountCredentials;
  cloudServiceFailure: CloudServiceFailureMonitor;
  desktopSetup: AgentInstallationTracker;
  desktopTools: DesktopTools;
  deviceRegistration: () => Promise<void>;
  googleDrive: GoogleDrive;
  hostOperations: HostOperationRouter;
  permissions: PermissionPrompts;
  projectAccess: ProjectAccess;
  projectRoots: ProjectRootRegistry;
  runtimeEnvironment: GetRuntimeEnvironment;
  sessionStorage: SessionStorage;
  sessionSupervisor: DesktopSessionSupervisor;
  sidecarLog: SidecarLogCapture;
}

export const backendLifecycle: Service<BackendLifecycle<Backend>, BackendNeeds> = {
  create(context, services) {
    const { apiBaseUrl, env, mainWindow } = context;
    const app = runtimeApplication(context);
    const { accountCredentials } = services;
    const lifecycle: BackendLifecycle<Backend> = createBackendLifecycle<Backend>({
      getAccessToken: () => services.sessionSupervisor.getAccessToken(),
      getMainWindow: mainWindow.current,
      onAccountChanged(accountId) {
        accountCredentials.accountChanged(accountId);
        services.googleDrive.service.clearAccessTokens(accountId);
        void services.agentRepositories.host.dispose();
        void closeRepositoryApplications();
      },
      renewSignIn: () => services.sessionSupervisor.retryNow(),
      onConnectionFailed: () => services.desktopSetup.firstConnectionAttemptEnded(),
      onConnectionClosing: () => void services.permissions.broker.dropRemote(),
      initializeBackend: (hold) =>
        initializeBackend(
          {
            app,
            apiBaseUrl,
            env,
            getMainWindow: mainWindow.current,
            getBackend: lifecycle.current,
            getStatus: () =>
              readBackendStatus(
                lifecycle,
                services.sessionSupervisor,
                services.cloudServiceFailure.current,
              ),
            sessionStorage: services.sessionStorage,
            sessionSupervisor: services.sessionSupervisor,
            desktopSetup: services.desktopSetup,
            desktopTools: services.desktopTools,
            credentials: accountCredentials.forRuntime,
            permissions: services.permissions,
            registerDesktopDevice: services.deviceRegistration,
            loadProjectPaths: services.projectAccess.folders.load,
            isProjectRootRegistered: services.projectRoots.isRegistered,
            hostOperations: services.hostOperations,
            sidecarLog: services.sidecarLog,
            onRuntimeLost: () => void services.agentRepositories.host.dispose(),
            onTurnEnded: (conversationId) =>
              void services.codeBackups.backups.turnEnded(conversationId),
            onFolderChanged: (...change) =>
              services.browserWorkspaces.tools
                .reloadAfterChange(...change)
                .catch((error) =>
                  console.warn('Could not update a preview after its files changed:', error),
                ),
          },
          services.runtimeEnvironment,
          hold,
        ),
      ...(isMockedE2eRuntimeIpcEnabled(env) && {
        reportMockedRuntimeReadyForTests: notifyWindowThatMockedRuntimeIsReady,
      }),
    });
    return lifecycle;
  },
  close: (lifecycle) => lifecycle.close(),
};

export const wakeRecovery: Service<Unsubscribe, { backendLifecycle: BackendLifecycle<Backend> }> = {
  create: ({ shell }, { backendLifecycle }) =>
    setupBackendWakeRecovery(shell.power, backendLifecycle.recover),
  close: (stopWatching) => stopWatching(),
};

/** Denies all open permission prompts when the application quits, before the runtime stops. */
export const openPermissionPrompts: Service<
  () => Promise<void>,
  { permissions: PermissionPrompts; backendLifecycle: BackendLifecycle<Backend> }
> = {
  create:
    (_context, { permissions, backendLifecycle }) =>
    () =>
      permissions.refuseAll(backendLifecycle.current()),
  close: (refuseAll) => refuseAll(),
};

export interface Conversations {
  calls: ConversationClient;
  promptContext: PromptContextService;
}

export const conversations: Service<
  Conversations,
  { gitContext: GitContextService; sessionSupervisor: DesktopSessionSupervisor }
> = {
  create({ apiBaseUrl }, { gitContext, sessionSupervisor }) {
    const calls = createConversationClient({
      apiBaseUrl,
      getAccessToken: sessionSupervisor.getAccessToken,
      onGitMetadataChange: (conversationId) => promptContext.invalidate(conversationId),
    });
    const promptContext = new PromptContextService({
      getConversation: calls.fetchConversationForPromptContext,
      gitContextService: gitContext,
    });
    return { calls, promptContext };
  },
};

export const mainBackendRequests: Service<
  Unsubscribe,
  {
    accountCredentials: AccountCredentials;
    backendLifecycle: BackendLifecycle<Backend>;
    cloudServiceFailure: CloudServiceFailureMonitor;
    conversations: Conversations;
    desktopTools: DesktopTools;
    github: GitHub;
    permissions: PermissionPrompts;
    projectRoots: ProjectRootRegistry;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell }, services) {
    const { backendLifecycle, conversations, permissions, projectRoots } = services;
    const getBackend = backendLifecycle.current;
    const promptContextService = conversations.promptContext;
    return setupMainBackendIpc(shell.channels, {
      getBackend,
      getStatus: () =>
        readBackendStatus(
          backendLifecycle,
          services.sessionSupervisor,
          services.cloudServiceFailure.current,
        ),
      recover: backendLifecycle.recover,
      permissions,
      promptContextService,
      hostCommands: createHostCommandService({ getBackend, promptContextService }),
      getAllowedProjectRoots: projectRoots.trustedValues,
      createDesktopToolDefinitions: services.desktopTools.createDesktopToolDefinitions,
      getSavedProviderCredential: services.accountCredentials.getSavedProviderCredential,
      retryFailedPullRequestLookup: (publicResult) =>
        retryFailedPullRequestLookup(publicResult, services.github.connection.commands),
    });
  },
  close: (cleanUp) => cleanUp(),
};
