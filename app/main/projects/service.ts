import { bootstrapGitEnvironment } from '../../../base/node/git';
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
import { setupGitActionServiceIpc } from '../../features/project-source/main/workspace/actions/git-action-channels';
import { GitActionService } from '../../features/project-source/main/workspace/actions/git-action-service';
import {
  setupGitActionsIpc,
  setupGitDiffIpc,
} from '../../features/project-source/main/workspace/diffs/diff-channels';
import { GitContextService } from '../../features/project-source/main/workspace/observation/git-context-service';
import { setupProjectWatchIpc } from '../../features/project-source/main/workspace/project-watch';
import { setupGitContextIpc } from '../../features/project-source/main/workspace/worktrees/git-context-channels';
import { resolveAccountId } from '../../shared/access-token';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { createCommitDrafts } from '../backend/commit-drafts';
import type { Conversations } from '../backend/service';
import { accessTokenForRequest } from '../session/access-token-for-request';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { SessionStorage } from '../session/session-storage';
import type { Service } from '../start/service';
import { createProjectCalls, type ProjectCalls } from './project-calls';
import { createRuntimeProjectRoots } from './runtime-project-roots';

/** Before everything that starts git. */
export const git: Service<void> = {
  create: ({ shell, env }) =>
    bootstrapGitEnvironment(
      shell.application.applicationFolder,
      shell.application.resourcesFolder,
      env,
    ),
};

export const projectRoots: Service<ProjectRootRegistry> = {
  create: () => createProjectRootRegistry(),
};

interface Roots {
  projectRoots: ProjectRootRegistry;
}

export const fileWatch: Service<Unsubscribe, Roots> = {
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

export const gitDiffs: Service<Unsubscribe, Roots> = {
  create: ({ shell }, { projectRoots }) =>
    setupGitDiffIpc(shell.channels, projectRoots.isRegistered, projectRoots.trustedValues),
  close: (cleanUp) => cleanUp(),
};

export const gitFileActions: Service<Unsubscribe, Roots> = {
  create: ({ shell }, { projectRoots }) =>
    setupGitActionsIpc(shell.channels, projectRoots.isRegistered),
  close: (cleanUp) => cleanUp(),
};

/** What is known of checkouts, for prompts and for the window alike. */
export const gitContext: Service<GitContextService, Roots> = {
  create: (_context, { projectRoots }) =>
    new GitContextService({ isProjectRootRegistered: projectRoots.isRegistered }),
  close: (service) => service.dispose(),
};

export const projectCalls: Service<ProjectCalls, { sessionSupervisor: DesktopSessionSupervisor }> =
  {
    create: ({ apiBaseUrl }, { sessionSupervisor }) =>
      createProjectCalls({
        apiBaseUrl,
        getAccessToken: sessionSupervisor.getAccessToken,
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
      getAccountId: () => resolveAccountId(getAccessToken()),
      listProjects,
      registry: projectRoots,
      replacePaths: async (paths) => {
        const backend = backendLifecycle.current();
        if (!backend) throw new Error('Local runtime is unavailable');
        await backend.replaceSidecarProjectPaths(paths);
      },
    });
    return {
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

/** Branches, worktrees, and the moves of conversations between them. */
export const gitWorktrees: Service<
  Unsubscribe,
  Roots & {
    backendLifecycle: BackendLifecycle<Backend>;
    conversations: Conversations;
    projectAccess: ProjectAccess;
  }
> = {
  create({ shell }, { backendLifecycle, conversations, projectAccess, projectRoots }) {
    const roots = createRuntimeProjectRoots({
      registry: projectRoots,
      isRegistrationAllowed: projectAccess.isRegistrationAllowed,
      getBackend: backendLifecycle.current,
    });
    return setupGitContextIpc(shell.channels, {
      isProjectRootRegistered: projectRoots.isRegistered,
      registerProjectRoot: (path) =>
        roots.registerProjectRootWithDesktopRuntimes(path, { requireSidecar: true }),
      unregisterProjectRoot: roots.unregisterProjectRootFromDesktopRuntimes,
      conversations: conversations.calls,
    });
  },
  close: (cleanUp) => cleanUp(),
};

/** The panel of a conversation's checkout, and what the user does there. */
export const gitActions: Service<
  Unsubscribe,
  Roots & {
    backendLifecycle: BackendLifecycle<Backend>;
    conversations: Conversations;
    gitContext: GitContextService;
    projectCalls: ProjectCalls;
  }
> = {
  create: ({ shell }, services) =>
    setupGitActionServiceIpc(
      shell.channels,
      new GitActionService({
        windows: shell.windows,
        conversations: services.conversations.calls,
        gitContextService: services.gitContext,
        isProjectRootRegistered: services.projectRoots.isRegistered,
        getAllowedProjectRoots: services.projectRoots.trustedValues,
        generateCommitDraft: createCommitDrafts(services.backendLifecycle.current),
        readProjectSource: services.projectCalls.readProjectSource,
      }),
    ),
  close: (cleanUp) => cleanUp(),
};

export const filePreview: Service<() => Promise<void>, Roots> = {
  create: ({ shell, mainWindow }, { projectRoots }) =>
    setupFilePreviewIpc({
      shell,
      getMainWindow: mainWindow.current,
      getAllowedProjectRoots: projectRoots.trustedValues,
    }),
  close: (cleanUp) => cleanUp(),
};
