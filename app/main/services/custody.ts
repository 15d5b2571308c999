/*
 * Builds the services that connect project folders with Vostrel Git. The client asks the cloud
 * service, the credential broker is built on that client, and both together yield the connection
 * for pushing commits. The code backups combine them with project access and conversations, and
 * the last service opens the result to the window's requests. In each service, create receives the
 * startup context and the services it needs, and close, where there is one, gets back what create
 * returned.
 */
import { join } from 'node:path';
import { resolvedGitPath } from '../../../base/node/git';
import { custodyChannels } from '../../features/project-source/contract/custody';
import { ForgeCredentialBroker } from '../../features/project-source/main/custody/credential-broker';
import { setupForgeCustodyIpc } from '../../features/project-source/main/custody/custody-channels';
import { ForgeCustodyService } from '../../features/project-source/main/custody/custody-service';
import { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import {
  createManagedGitConnection,
  type GetManagedGitConnection,
} from '../../features/project-source/main/custody/managed-connection';
import { ProjectBackups } from '../../features/project-source/main/custody/project-backups';
import { createVostrelGitCertificateInstaller } from '../../features/project-source/main/custody/trusted-certificate';
import { initializeManagedCheckout } from '../../features/project-source/main/publishing/initialize-managed-checkout';
import { delayRequestsUntilProjectFoldersAreLoaded } from '../../features/project-source/main/roots/account-folders';
import type { Unsubscribe } from '../../shell';
import { createAccountFilePathGetters } from '../credentials/account-paths';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { sendToRenderer } from '../window/send-to-renderer';
import type { Conversations } from './backend';
import { getBuildFolder } from './build-folder';
import type { ProjectClient } from './project-client';
import type { ProjectFolderServices } from './projects';
import type { Service } from './service';

/** Asks the cloud service how to reach Vostrel Git, the git host that belongs to it. */
export const custodyClient: Service<ForgeCustodyClient, { projectCalls: ProjectClient }> = {
  // getCheckoutLinkAuth is handed over without its object, so it must not rely on projectCalls
  // being its `this`.
  create: ({ shell, apiBaseUrl, env }, { projectCalls }) =>
    new ForgeCustodyClient({
      apiBaseUrl,
      getAuth: projectCalls.getCheckoutLinkAuth,
      trustCertificate: createVostrelGitCertificateInstaller(shell.application.homeFolder(), env),
    }),
};

/** Provides git with the credentials for Vostrel Git, also for commands that the user runs in a terminal. */
export const credentialBroker: Service<
  ForgeCredentialBroker,
  { custodyClient: ForgeCustodyClient; sessionSupervisor: DesktopSessionSupervisor }
> = {
  create(context, { custodyClient, sessionSupervisor }) {
    const broker = new ForgeCredentialBroker({
      client: custodyClient,
      // Wrapped in a function so that the session is asked for a token at each call. A token read
      // here once would stay the same after the session has renewed it.
      refreshAuth: () => accessTokenForRequest(sessionSupervisor),
      userDataPath: context.userDataPath,
      helperPath: join(getBuildFolder(context), 'main/git-credential-vostrel.js'),
    });
    // Not awaited, so that startup goes on while the helper starts, and a failure is only logged.
    // Other services can therefore receive a broker that has not started yet. Code that needs it
    // running has to await start() itself, as initializeCheckout does below, so start() must bear
    // repeated calls.
    broker.start().catch((error) => {
      console.error('Could not start the Vostrel Git credential helper:', error);
    });
    return broker;
  },
  close: (broker) => broker.stop(),
};

/**
 * Shared by two services. The connection uses just the broker and the client, while the backups
 * also need the project calls and folders.
 */
interface CustodyNeeds extends ProjectFolderServices {
  credentialBroker: ForgeCredentialBroker;
  custodyClient: ForgeCustodyClient;
  projectCalls: ProjectClient;
}

/** Provides the connection through which a project's commits are sent to Vostrel Git. */
export const managedGitConnection: Service<GetManagedGitConnection, CustodyNeeds> = {
  create: (_context, { credentialBroker, custodyClient }) =>
    createManagedGitConnection(credentialBroker, custodyClient),
};

/**
 * Both objects work on the same state, because the backups are built on this very service. Create
 * them together and don't pair one with a service from elsewhere.
 */
export interface CodeBackups {
  service: ForgeCustodyService;
  backups: ProjectBackups;
}

export const codeBackups: Service<CodeBackups, CustodyNeeds & { conversations: Conversations }> = {
  create({ shell, mainWindow }, services) {
    const { credentialBroker, custodyClient, projectAccess, projectCalls, projectRoots } = services;
    const folders = createAccountFilePathGetters(shell.application.homeFolder());
    const service = new ForgeCustodyService({
      client: custodyClient,
      getAuth: projectCalls.getCheckoutLinkAuth,
      checkpointRepositoryPath: folders.checkpointRepositoryPath,
      // The window is looked up at each change of state, because the one from startup may have
      // been closed or replaced since.
      onState: (projectId, state) =>
        sendToRenderer(mainWindow.current(), custodyChannels.custodyStateChanged, {
          projectId,
          state,
        }),
      // Splits the request: projectPath becomes root, pushBaseUrl and certificate go only into the
      // connection, and the rest, including projectId, is passed on unchanged.
      async initializeCheckout({ projectPath, pushBaseUrl, certificate, ...checkout }) {
        // Waits for the broker before a connection is requested from it. If the start fails, the
        // rejection reaches the caller and the checkout is left untouched.
        await credentialBroker.start();
        return initializeManagedCheckout({
          ...checkout,
          root: projectPath,
          connection: credentialBroker.connectionFor(checkout.projectId, {
            pushBaseUrl,
            certificate,
          }),
          gitPath: resolvedGitPath,
        });
      },
    });
    const backups = new ProjectBackups({
      service,
      authorizeProjectRoot: projectAccess.authorizeProjectRoot,
      getProjectRootGeneration: projectRoots.generation,
      readProjectSource: projectCalls.readProjectSource,
      // Reads the calls when they are needed, not when this service is created.
      getConversations: () => services.conversations.calls,
    });
    // Comes after the backups exist, since they are what has to learn that a project is no longer
    // accessible.
    projectAccess.onProjectLost(backups.projectLost);
    return { service, backups };
  },
};

/**
 * Requests from the window wait until the project folders are loaded, as they could otherwise name
 * a project whose folder is not known yet. The value of this service is the function that removes
 * the handlers, so close only has to call it.
 */
export const custodyRequests: Service<
  Unsubscribe,
  ProjectFolderServices & { codeBackups: CodeBackups }
> = {
  create: ({ shell }, { codeBackups, projectAccess }) =>
    setupForgeCustodyIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      codeBackups,
    ),
  close: (cleanUp) => cleanUp(),
};
