/*
 * Defines the services that give the app access to project folders, each as a create function and,
 * where something has to be released, a close function. They share one registry of project roots:
 * file watching, project watching and file previews consult it, while projectAccess fills it and
 * cleans it up. projectAccess also needs the calls from projectCalls to list an account's
 * projects, and the backend to pass on changed paths. What the setup functions return is kept as
 * the service, and close calls it to undo the setup.
 */
import { setupFilePreviewIpc } from '../../features/project-source/main/files/file-preview';
import { setupFileWatchIpc } from '../../features/project-source/main/files/file-watch';
import { setupProjectShellIpc } from '../../features/project-source/main/files/project-shell';
import {
  ProjectAccessCleanup,
  setupProjectAccessCleanupIpc,
} from '../../features/project-source/main/roots/project-access-cleanup';
import { loadInitialProjectPaths } from '../../features/project-source/main/roots/project-root-authorization';
import {
  createProjectRootRegistry,
  type ProjectRootRegistry,
} from '../../features/project-source/main/roots/project-root-registry';
import { setupProjectWatchIpc } from '../../features/project-source/main/workspace/project-watch';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import type { Service } from '../start/service';
import { createProjectCalls, type ProjectCalls } from './project-calls';

/**
 * Has no close function, because the registry is the only thing it creates.
 */
export const projectRoots: Service<ProjectRootRegistry> = {
  create: () => createProjectRootRegistry(),
};

export interface Roots {
  projectRoots: ProjectRootRegistry;
}

export const fileWatch: Service<Unsubscribe, Roots> = {
  // Passes the registry's function, not its result, so the roots can be looked up when a request
  // needs them. The function is detached from the registry and therefore must work without "this";
  // the same goes for the other registry functions passed on below.
  create: ({ shell }, { projectRoots }) =>
    setupFileWatchIpc(shell.channels, { getAllowedProjectRoots: projectRoots.values }),
  close: (cleanUp) => cleanUp(),
};

export const projectShell: Service<Unsubscribe> = {
  create: ({ shell }) => setupProjectShellIpc({ shell }),
  close: (cleanUp) => cleanUp(),
};

export const projectWatch: Service<Unsubscribe, Roots> = {
  create: ({ shell }, { projectRoots }) =>
    setupProjectWatchIpc(shell.channels, { isProjectRootRegistered: projectRoots.isRegistered }),
  close: (cleanUp) => cleanUp(),
};

export const projectCalls: Service<ProjectCalls, { sessionSupervisor: DesktopSessionSupervisor }> =
  {
    create: ({ apiBaseUrl }, { sessionSupervisor }) =>
      createProjectCalls({
        apiBaseUrl,
        getAccessToken: sessionSupervisor.getAccessToken,
        // Wrapped in a function, so that a token is obtained for each call and not once at
        // creation.
        accessTokenForRequest: () => accessTokenForRequest(sessionSupervisor),
      }),
  };

export interface ProjectAccess {
  /** Trusts the folders that the signed-in account has on this computer. */
  loadProjectPaths(): Promise<Iterable<string> | null>;
  /** False while a lost project is being cleaned up. */
  isRegistrationAllowed(): boolean;
  close: Unsubscribe;
}

/**
 * Creates one ProjectAccessCleanup and uses it in three places: for the cleanup channel, for
 * loading the initial paths and for isRegistrationAllowed. They have to share it, because a
 * cleanup in progress must also hold back the loading.
 */
export const projectAccess: Service<
  ProjectAccess,
  Roots & {
    backendLifecycle: BackendLifecycle<Backend>;
    projectCalls: ProjectCalls;
    sessionStorage: SessionStorage;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create({ shell, apiBaseUrl }, services) {
    const { backendLifecycle, projectRoots, sessionStorage, sessionSupervisor } = services;
    const { getAccessToken } = sessionSupervisor;
    const { listProjects } = services.projectCalls;
    const cleanup = new ProjectAccessCleanup({
      // Resolves the account from the current token at each call, so a change of account is
      // noticed.
      getAccountId: () => resolveAccountId(getAccessToken()),
      listProjects,
      registry: projectRoots,
      replacePaths: async (paths) => {
        // Asks for the backend only when paths have to be replaced, since it may start or change
        // after this service has been created. Without one, the error tells the cleanup that the
        // paths weren't replaced.
        const backend = backendLifecycle.current();
        if (!backend) throw new Error('Local runtime is unavailable');
        await backend.replaceSidecarProjectPaths(paths);
      },
    });
    return {
      // Creating the service loads nothing yet; the owner of the service decides when to call
      // this.
      loadProjectPaths: () =>
        loadInitialProjectPaths({
          registry: projectRoots,
          apiBaseUrl,
          getDeviceId: sessionStorage.getMachineId,
          getAccessToken,
          accountId: resolveAccountId,
          isRegistrationAllowed: cleanup.isRegistrationAllowed,
        }),
      isRegistrationAllowed: cleanup.isRegistrationAllowed,
      close: setupProjectAccessCleanupIpc(shell.channels, cleanup),
    };
  },
  close: ({ close }) => close(),
};

/**
 * Uses the registry's trustedValues, whereas the file watcher uses values. Closing is asynchronous
 * here: close returns the promise, so its caller can wait for the end.
 */
export const filePreview: Service<() => Promise<void>, Roots> = {
  create: ({ shell, mainWindow }, { projectRoots }) =>
    setupFilePreviewIpc({
      shell,
      getMainWindow: mainWindow.current,
      getAllowedProjectRoots: projectRoots.trustedValues,
    }),
  close: (cleanUp) => cleanUp(),
};
