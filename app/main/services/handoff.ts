/*
 * Connects the desktop app to chats that run in the cloud, and moves chats between the two. The
 * preview client is created first, since the preview requests and the handoff both take it as a
 * dependency. On the way to the cloud, the handoff prepares the chat's workspace and then passes
 * credentials through the running backend. On the way back, a local checkout is made and its
 * folder is recorded for the chat. Most options are functions that read the session, the backend
 * or the custody state when called, so a long-lived handler doesn't work with old values.
 */
import { join } from 'node:path';
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import {
  configureCloudPreviewResolver,
  registerCloudPreviewUrl,
} from '../../features/browser-workspace/main/cloud-preview-references';
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import type { GetManagedGitConnection } from '../../features/project-source/main/custody/managed-connection';
import type {
  HostOperationRouter,
  HostOperationServices,
} from '../../features/project-source/main/host-actions/host-operation-router';
import type { ProjectRootRegistry } from '../../features/project-source/main/roots/project-root-registry';
import { createCloudLocalCheckout } from '../../features/runtime-handoff/main/local-checkout';
import { setupCloudPreviewIpc } from '../../features/runtime-handoff/main/previews/cloud-preview-channels';
import { CloudPreviewClient } from '../../features/runtime-handoff/main/previews/cloud-preview-client';
import {
  type RuntimeHandoff,
  setupRuntimeHandoffIpc,
} from '../../features/runtime-handoff/main/runtime-handoff-channels';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { prepareCloudHandoffCredentials } from './cloud-handoff-credentials';
import type { GitHub } from './github';
import { linkProjectRepository } from './link-project-repository';
import { createPreviewSettingsTransfer, getLocalPreviews } from './preview-transfer';
import type { Service } from './service';

/** Connects to the previews that run in the cloud sandboxes of chats. */
export const cloudPreviews: Service<
  CloudPreviewClient,
  { sessionSupervisor: DesktopSessionSupervisor }
> = {
  create({ apiBaseUrl }, { sessionSupervisor }) {
    const client = new CloudPreviewClient({
      apiBaseUrl,
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
      registerPreviewUrl: registerCloudPreviewUrl,
    });
    // Creating the client also makes cloud previews resolvable for the browser workspace: an id is
    // resolved by connecting to its preview and taking the `previewUrl` of the result. If
    // connecting fails, so does the lookup.
    configureCloudPreviewResolver(async (id) => (await client.connect(id)).previewUrl);
    return client;
  },
  close: (client) => client.dispose(),
};

export const cloudPreviewRequests: Service<
  Unsubscribe,
  { browserWorkspaces: BrowserWorkspaceService; cloudPreviews: CloudPreviewClient }
> = {
  // Passes on only the few local preview functions that `getLocalPreviews` picks, not the whole
  // browser workspace service.
  create: ({ shell }, { browserWorkspaces, cloudPreviews }) =>
    setupCloudPreviewIpc(shell.channels, cloudPreviews, getLocalPreviews(browserWorkspaces)),
  close: (cleanUp) => cleanUp(),
};

/** Moves chats to the cloud and back. */
export const runtimeHandoff: Service<
  RuntimeHandoff,
  {
    backendLifecycle: BackendLifecycle<Backend>;
    browserWorkspaces: BrowserWorkspaceService;
    checkoutServices: CheckoutServices;
    cloudPreviews: CloudPreviewClient;
    custodyClient: ForgeCustodyClient;
    github: GitHub;
    gitWork: HostOperationServices;
    hostOperations: HostOperationRouter;
    managedGitConnection: GetManagedGitConnection;
    projectRoots: ProjectRootRegistry;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell, apiBaseUrl, userDataPath }, services) {
    const { browserWorkspaces, checkoutServices, custodyClient, github } = services;
    const { hostOperations, sessionSupervisor } = services;
    const { conversations } = browserWorkspaces;
    // A reference to the function, not its result. Each call returns the backend of that moment,
    // which can be missing.
    const getBackend = services.backendLifecycle.current;
    // Used both by the handoff and by the local checkout below, so the two must keep getting the
    // same folder. With `/data` as the user data path it is `/data/runtime-handoff-git`.
    const gitStateDirectory = join(userDataPath, 'runtime-handoff-git');
    const getAccessToken = () => accessTokenForRequest(sessionSupervisor);
    return setupRuntimeHandoffIpc(shell.channels, {
      apiBaseUrl,
      gitStateDirectory,
      getAccessToken,
      getManagedAccountId: () => resolveAccountId(sessionSupervisor.getAccessToken()),
      getSourceStorageProvider: github.integration.sourceProvider,
      isProjectRootRegistered: services.projectRoots.isRegistered,
      // The folder known to the host operations comes first. The browser workspace's record is
      // used only if that is null or undefined: if `folderOf` gives `/work/shop`, the second
      // source isn't asked.
      getProjectPathForConversation: async (id) =>
        (await hostOperations.folderOf(id)) ?? conversations.getProjectPathForConversation(id),
      githubCommands: github.connection.commands,
      readCustody: () => custodyClient.sharedRefresh(),
      getManagedConnection: services.managedGitConnection,
      // Adds the checkout services here, so that the handoff has to supply only the link itself.
      registerProjectRepository: (link) => linkProjectRepository(link, checkoutServices),
      ...createPreviewSettingsTransfer(browserWorkspaces, services.cloudPreviews),
      async prepareCloudHandoffCredentials(originRuntimeId, conversationId, projectPath) {
        const backend = getBackend();
        // Checked before the chat is touched, so a missing backend fails the move without
        // preparing anything.
        if (!backend) {
          throw new Error('Desktop runtime is unavailable. Retry Continue on Cloud.');
        }
        // Must finish before credentials are handed over. If it fails, the backend gets none.
        await conversations.prepareConversationHandoff(conversationId, projectPath);
        // Calls the imported function, not this method of the same name: a method in an object
        // literal is not a variable in its own body.
        await prepareCloudHandoffCredentials(backend, originRuntimeId);
      },
      localCheckout: createCloudLocalCheckout({
        ...checkoutServices,
        gitStateDirectory,
        // The new folder is recorded in two places, the browser workspace and the folder bindings
        // of the git work. The binding comes second and is skipped if the first step fails, so the
        // chat isn't bound to a folder that its workspace did not accept. Leaving out either step
        // would let the two disagree about where the chat works.
        async persistConversationPath(conversationId, projectPath) {
          await conversations.prepareConversationHandoff(conversationId, projectPath);
          services.gitWork.folders.bind(conversationId, projectPath);
        },
      }),
    });
  },
  // The handoff object, not a separate clean-up function, is the value of this service, so other
  // services can use it until it is closed here.
  close: (handoff) => handoff.close(),
};
