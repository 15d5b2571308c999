/*
 * Defines the services that keep track of the project folders on this computer and handle the
 * window's requests about them. They share one registry of roots: authorization, cleanup and
 * checkouts work on it, while the file handlers read it. `projectCalls` talks to the cloud,
 * `projectAccess` builds cleanup and authorization on top of it, and `checkoutServices` combines
 * these with `runtimeProjectRoots` for `projectCheckouts`. The handlers for previews and for
 * watching get channels that wait for the account's folders, so they need `projectAccess` as well
 * as the registry.
 */
import { join } from 'node:path';
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import { setupProjectCheckoutIpc } from '../../features/project-source/main/checkouts/checkout-channels';
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import type { ProjectChats } from '../../features/project-source/main/checkouts/moved-project-chats';
import type { ForgeCredentialBroker } from '../../features/project-source/main/custody/credential-broker';
import type { ForgeCustodyClient } from '../../features/project-source/main/custody/forge-custody-client';
import { setupFilePreviewIpc } from '../../features/project-source/main/files/file-preview';
import { setupFileWatchIpc } from '../../features/project-source/main/files/file-watch';
import { setupProjectShellIpc } from '../../features/project-source/main/files/project-shell';
import {
  type AccountFolderLoader,
  createAccountFolderLoader,
  delayRequestsUntilProjectFoldersAreLoaded,
} from '../../features/project-source/main/roots/account-folders';
import {
  ProjectAccessCleanup,
  setupProjectAccessCleanupIpc,
} from '../../features/project-source/main/roots/project-access-cleanup';
import {
  type AuthorizeProjectRoot,
  createDesktopProjectAuthorization,
  rememberAuthorizedProjectWorktrees,
} from '../../features/project-source/main/roots/project-root-authorization';
import {
  createProjectRootRegistry,
  type ProjectRootRegistry,
} from '../../features/project-source/main/roots/project-root-registry';
import { rememberProjectRootUnderCleanupGuard } from '../../features/project-source/main/roots/trust-check';
import { createStarterSource } from '../../features/project-source/main/starters/materialize-starter';
import type { CommitDrafts } from '../../features/project-source/main/workspace/actions/suggest-commit-message';
import { setupProjectWatchIpc } from '../../features/project-source/main/workspace/project-watch';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import type { Conversations } from './backend';
import { getBuildFolder } from './build-folder';
import type { GitHub } from './github';
import { createProjectClient, type ProjectClient } from './project-client';
import {
  type AgentProjectAccessManager,
  createAgentProjectAccessManager,
} from './runtime-project-roots';
import type { Service } from './service';

/**
 * Needs no other service, so it can be created before those that depend on it. There must be just
 * one instance: a folder added during a checkout is visible to the watchers and to publishing
 * because they read the same registry.
 */
export const projectRoots: Service<ProjectRootRegistry> = {
  create: () => createProjectRootRegistry(),
};

/**
 * Other groups of needs extend this to receive the shared registry instead of creating their own.
 */
export interface ProjectRootServices {
  projectRoots: ProjectRootRegistry;
}

/** The services needed to handle requests about folders. */
export interface ProjectFolderServices extends ProjectRootServices {
  /**
   * Needed here for its `folders` loader, which holds requests back until the account's folders
   * are loaded.
   */
  projectAccess: ProjectAccess;
}

/**
 * Passes the function `values` instead of a list, so that the handler can see folders registered
 * after startup. Without the delayed channels, an early request could meet a registry that still
 * lacks one of the account's folders.
 */
export const fileWatch: Service<Unsubscribe, ProjectFolderServices> = {
  create: ({ shell }, { projectAccess, projectRoots }) =>
    setupFileWatchIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      {
        getAllowedProjectRoots: projectRoots.values,
      },
    ),
  // The value of this service is the clean-up function itself, so closing means calling it.
  close: (cleanUp) => cleanUp(),
};

/**
 * Hands over the whole shell with its ordinary channels, so nothing here makes these requests wait
 * for the project folders.
 */
export const projectShell: Service<Unsubscribe> = {
  create: ({ shell }) => setupProjectShellIpc({ shell }),
  close: (cleanUp) => cleanUp(),
};

/**
 * Asks about one folder at a time with `isRegistered`, where file watching reads the whole list. A
 * “no” is only meaningful once the folders are loaded, hence the delayed channels.
 */
export const projectWatch: Service<Unsubscribe, ProjectFolderServices> = {
  create: ({ shell }, { projectAccess, projectRoots }) =>
    setupProjectWatchIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      {
        isProjectRootRegistered: projectRoots.isRegistered,
      },
    ),
  close: (cleanUp) => cleanUp(),
};

/**
 * Gives the client two ways to get a token. `getAccessToken` returns immediately what the session
 * has and serves the checkout link; `accessTokenForRequest` is awaited before each cloud request
 * and may renew an expired token.
 */
export const projectCalls: Service<
  ProjectClient,
  { sessionStorage: SessionStorage; sessionSupervisor: DesktopSessionSupervisor }
> = {
  create: ({ apiBaseUrl }, { sessionStorage, sessionSupervisor }) =>
    createProjectClient({
      apiBaseUrl,
      getAccessToken: sessionSupervisor.getAccessToken,
      accessTokenForRequest: () => accessTokenForRequest(sessionSupervisor),
      getDeviceId: sessionStorage.getMachineId,
    }),
};

/**
 * The part of project access that other services can use. The cleanup object stays inside
 * `projectAccess`; just its registration check and its listener are reachable from here.
 */
export interface ProjectAccess {
  authorizeProjectRoot: AuthorizeProjectRoot;
  folders: AccountFolderLoader;
  /**
   * Returns whether agents may get access to further folders. This is false while folders are being removed because the
   * user has lost access to their project.
   */
  isRegistrationAllowed(): boolean;
  /**
   * Sets the function that is called when the account has lost access to a project. If this is called again, the new
   * function replaces the previous one.
   */
  onProjectLost(listener: ProjectAccessCleanup['onProjectLost']): void;
  close: Unsubscribe;
}

/**
 * Two flows meet here. Cleanup compares the registry with the account's projects and takes folders
 * away; authorization adds folders. Both send the resulting list to the agent runtime, and
 * `cleanup.isRegistrationAllowed` links them, so that no folder is added while others are being
 * removed.
 */
export const projectAccess: Service<
  ProjectAccess,
  ProjectRootServices & {
    backendLifecycle: BackendLifecycle<Backend>;
    browserWorkspaces: BrowserWorkspaceService;
    projectCalls: ProjectClient;
    sessionStorage: SessionStorage;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell, apiBaseUrl }, services) {
    const { backendLifecycle, projectRoots, sessionStorage, sessionSupervisor } = services;
    const { getAccessToken } = sessionSupervisor;
    // Can be used without its object because the client's functions refer to their closure and not
    // to `this`.
    const { listProjects } = services.projectCalls;
    const cleanup = new ProjectAccessCleanup({
      // Worked out at each call from the token at hand, so a change of account is noticed without
      // creating the cleanup again.
      getAccountId: () => resolveAccountId(getAccessToken()),
      listProjects,
      registry: projectRoots,
      teardownProject: services.browserWorkspaces.teardownProject,
      // Rejects if there is no backend, so that the cleanup can't mistake an undelivered list for
      // a delivered one. `onFoldersFound` below does the opposite and skips the update quietly.
      replacePaths: async (paths) => {
        const backend = backendLifecycle.current();
        if (!backend) throw new Error('Local runtime is unavailable');
        await backend.replaceSidecarProjectPaths(paths);
      },
    });
    // Shared by the authorization and the folder loader, so that folders from either source use
    // the same registry, registration check and notification.
    const authorization = {
      registry: projectRoots,
      apiBaseUrl,
      getDeviceId: sessionStorage.getMachineId,
      getAccessToken,
      accountId: resolveAccountId,
      isRegistrationAllowed: cleanup.isRegistrationAllowed,
      async onFoldersFound() {
        // If the runtime isn't running, does nothing, because it reads the project folders itself when it starts.
        const backend = backendLifecycle.current();
        // Sends the whole list because the call replaces the runtime's paths. If A and B are
        // registered and C was just added, it sends all three; sending C alone would drop A and B.
        if (backend?.isSidecarReady())
          await backend.replaceSidecarProjectPaths(projectRoots.values());
      },
    };
    return {
      authorizeProjectRoot: createDesktopProjectAuthorization(authorization),
      folders: createAccountFolderLoader({
        ...authorization,
        restoreSignIn: sessionSupervisor.acquireAccessToken,
      }),
      isRegistrationAllowed: cleanup.isRegistrationAllowed,
      // Writes to a field of the cleanup, so the listener can be supplied after this service has
      // been created.
      onProjectLost(listener) {
        cleanup.onProjectLost = listener;
      },
      close: setupProjectAccessCleanupIpc(shell.channels, cleanup),
    };
  },
  close: ({ close }) => close(),
};

/**
 * Takes the backend as a function because there may be none yet when this is created. It uses the
 * same registration check as the authorization, so a removal in progress blocks both ways of
 * adding a folder.
 */
export const runtimeProjectRoots: Service<
  AgentProjectAccessManager,
  ProjectRootServices & {
    backendLifecycle: BackendLifecycle<Backend>;
    projectAccess: ProjectAccess;
  }
> = {
  create: (_context, { backendLifecycle, projectAccess, projectRoots }) =>
    createAgentProjectAccessManager({
      registry: projectRoots,
      isRegistrationAllowed: projectAccess.isRegistrationAllowed,
      getBackend: backendLifecycle.current,
    }),
};

/** The functions needed to set up a project's folder, whether it is new, already on this computer, or downloaded. */
export const checkoutServices: Service<
  CheckoutServices,
  ProjectRootServices & {
    backendLifecycle: BackendLifecycle<Backend>;
    conversations: Conversations;
    credentialBroker: ForgeCredentialBroker;
    custodyClient: ForgeCustodyClient;
    deviceRegistration: () => Promise<void>;
    gitWork: Pick<ProjectChats, 'folders'> & CommitDrafts;
    github: GitHub;
    projectAccess: ProjectAccess;
    projectCalls: ProjectClient;
    runtimeProjectRoots: AgentProjectAccessManager;
    sessionStorage: SessionStorage;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  // Adapts many services to one object. The home folder, the credential helper and the starters'
  // folder are read once, here; the window, the backend and the token are functions, so they are
  // looked up at each use.
  create(context, services) {
    const { shell, mainWindow, apiBaseUrl } = context;
    const { backendLifecycle, projectRoots: registry, sessionSupervisor } = services;
    const { authorizeProjectRoot: authorize, isRegistrationAllowed } = services.projectAccess;
    const { registerProjectRootWithDesktopRuntimes } = services.runtimeProjectRoots;
    // Shared by `remember` and `rememberWorktrees`. In `remember`, the caller's options are spread
    // after it, so they win if a name occurs in both.
    const trust = { registry, isRegistrationAllowed };
    return {
      apiBaseUrl,
      homeFolder: shell.application.homeFolder(),
      credentialHelper: services.credentialBroker.helperCommand(),
      dialogs: shell.dialogs,
      getMainWindow: mainWindow.current,
      deviceSession: services.sessionStorage,
      getBackend: backendLifecycle.current,
      getAccessToken: () => accessTokenForRequest(sessionSupervisor),
      registerDesktopDevice: services.deviceRegistration,
      chats: { ...services.gitWork, conversations: services.conversations.calls },
      commitDrafts: services.gitWork,
      github: services.github.connection,
      ...services.projectCalls,
      // Distinguishes “not enabled” from “no answer”. It returns false only if the client knows
      // the capability; otherwise it throws, so that an outage doesn't look like a refusal.
      async isManagedSourceAvailable() {
        const { enabled } = await services.custodyClient.currentCapability();
        // Read after `currentCapability` has resolved, because that request may be what makes the
        // capability known.
        if (!services.custodyClient.isKnown)
          throw new Error('Vostrel Git did not respond. Try again later.');
        return enabled;
      },
      materializeStarter: createStarterSource(join(getBuildFolder(context), 'starters')),
      roots: {
        registry,
        waitUntilLoaded: services.projectAccess.folders.waitUntilLoaded,
        authorize,
        remember: (path, options) =>
          rememberProjectRootUnderCleanupGuard(path, { ...trust, ...options }),
        // Requires the sidecar only if it is ready at this moment. The value is undefined without
        // a backend and false while the sidecar is starting, so a folder can be registered before
        // the agent runtime is up.
        register: (path, generation) =>
          registerProjectRootWithDesktopRuntimes(path, {
            generation,
            requireSidecar: backendLifecycle.current()?.isSidecarReady(),
          }),
        rememberWorktrees: (path, generation) =>
          rememberAuthorizedProjectWorktrees(path, {
            ...trust,
            generation,
            // Tied to the path and generation of this call, so the helper can't use it to
            // authorize a different folder.
            authorizeProjectRoot: () => authorize(path, generation),
          }),
      },
    };
  },
};

/** Handles the window's requests to create, open, link and download projects. */
export const projectCheckouts: Service<Unsubscribe, { checkoutServices: CheckoutServices }> = {
  // Uses the ordinary channels. The checkout code has `roots.waitUntilLoaded` and can wait by
  // itself where it needs the folders.
  create: ({ shell }, services) =>
    setupProjectCheckoutIpc(shell.channels, services.checkoutServices),
  close: (cleanUp) => cleanUp(),
};

/**
 * Reads `trustedValues`, where file watching reads `values`. The delayed `channels` must come
 * after the spread of `shell`; in the reverse order, the ordinary channels would replace them and
 * requests wouldn't wait.
 */
export const filePreview: Service<() => Promise<void>, ProjectFolderServices> = {
  create: ({ shell, mainWindow }, { projectAccess, projectRoots }) =>
    setupFilePreviewIpc({
      shell: {
        ...shell,
        channels: delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      },
      getMainWindow: mainWindow.current,
      getAllowedProjectRoots: projectRoots.trustedValues,
    }),
  // This clean-up is asynchronous. Its promise is returned so that whoever closes the service can
  // wait for it.
  close: (cleanUp) => cleanUp(),
};
