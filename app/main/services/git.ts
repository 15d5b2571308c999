/*
 * Assembles the git features of the application around one shared bundle of functions, gitWork. It
 * checks and registers project folders, reads conversations, drafts commits and finds their
 * authors, and the services for worktrees, merges, git actions and host actions all build on it.
 * Services that answer the window register their handlers on channels that hold requests back
 * until the project folders are loaded, and remove them on close.
 */
import { bootstrapGitEnvironment } from '../../../base/node/git';
import type { BrowserWorkspaceService } from '../../features/browser-workspace/main/browser-workspace-service';
import { branchChannels } from '../../features/project-source/contract/branches';
import type { CheckoutServices } from '../../features/project-source/main/checkouts/checkout-services';
import type { ForgeCredentialBroker } from '../../features/project-source/main/custody/credential-broker';
import { updateRepositoryRecordInCloud } from '../../features/project-source/main/github-sync/register-project-repository';
import {
  HostOperationRouter,
  type HostOperationServices,
} from '../../features/project-source/main/host-actions/host-operation-router';
import { pullMergedCommits } from '../../features/project-source/main/merged-work/apply-pending-updates';
import { usesExternalGitHost } from '../../features/project-source/main/publishing/external-remotes';
import { updateCredentialHelperPath } from '../../features/project-source/main/publishing/managed-remote';
import { delayRequestsUntilProjectFoldersAreLoaded } from '../../features/project-source/main/roots/account-folders';
import { ensureStarterBaseline } from '../../features/project-source/main/starters/starter-baseline';
import { setupGitActionServiceIpc } from '../../features/project-source/main/workspace/actions/git-action-channels';
import { GitActionService } from '../../features/project-source/main/workspace/actions/git-action-service';
import { ConversationFolders } from '../../features/project-source/main/workspace/conversation-folders';
import {
  setupGitActionsIpc,
  setupGitDiffIpc,
} from '../../features/project-source/main/workspace/diffs/diff-channels';
import { GitContextService } from '../../features/project-source/main/workspace/observation/git-context-service';
import type { PullRequestService } from '../../features/project-source/main/workspace/observation/pull-requests';
import { deleteRecordsOfChatsWithoutWorktree } from '../../features/project-source/main/workspace/own-work/chat-records';
import { setupGitContextIpc } from '../../features/project-source/main/workspace/worktrees/git-context-channels';
import type { Unsubscribe } from '../../shell';
import type { Backend } from '../backend/backend';
import type { BackendLifecycle } from '../backend/backend-lifecycle';
import { createCommitDraftGenerator } from '../backend/draft-generators';
import { createCollaboratorPermissionPrompt } from '../backend/host-permission-requester';
import type { PermissionPrompts } from '../backend/permission-prompts';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import { sendToRenderer } from '../window/send-to-renderer';
import type { Conversations } from './backend';
import type { CodeBackups } from './custody';
import { createCommitIdentityResolver } from './git-identity';
import type { GitHub } from './github';
import type { ProjectClient } from './project-client';
import type { ProjectAccess, ProjectFolderServices, ProjectRootServices } from './projects';
import type { AgentProjectAccessManager } from './runtime-project-roots';
import type { Service, StartupContext } from './service';

/** Sets up the environment for git. Must come before all services that run git. */
export const git: Service<void> = {
  create: ({ shell, env }) =>
    bootstrapGitEnvironment(
      shell.application.applicationFolder,
      shell.application.resourcesFolder,
      env,
    ),
};

export const gitDiffs: Service<Unsubscribe, ProjectFolderServices> = {
  // isRegistered and trustedValues are passed as functions, not as a list made now, so folders
  // that are added or removed later are taken into account.
  create: ({ shell }, { projectAccess, projectRoots }) =>
    setupGitDiffIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      projectRoots.isRegistered,
      projectRoots.trustedValues,
    ),
  close: (cleanUp) => cleanUp(),
};

export const gitFileActions: Service<Unsubscribe, ProjectFolderServices> = {
  // File actions get only the check for a single folder; unlike the diffs, they receive no list of
  // the trusted ones.
  create: ({ shell }, { projectAccess, projectRoots }) =>
    setupGitActionsIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      projectRoots.isRegistered,
    ),
  close: (cleanUp) => cleanUp(),
};

/** Returns a function that tells the user when a project folder was changed automatically. */
const createUserNotifier =
  ({ mainWindow }: StartupContext) =>
  (message: string): void => {
    // Looks up the window for each message, since a notifier can outlive the window that was open
    // when it was created.
    sendToRenderer(mainWindow.current(), branchChannels.projectFolderNotice, message);
  };

/** Provides the git state of checkouts for prompts and for the window. */
export const gitContext: Service<
  GitContextService,
  ProjectRootServices & { pullRequests: PullRequestService }
> = {
  // Passes the whole context to the notifier, which takes the main window from it later.
  create: (context, { projectRoots, pullRequests }) =>
    new GitContextService({
      isProjectRootRegistered: projectRoots.isRegistered,
      pullRequests,
      tellUser: createUserNotifier(context),
    }),
  close: (service) => service.dispose(),
};

/**
 * The value is a plain object of functions and services without a close of its own. Several
 * services below spread it into a new object and add entries, so a member added here reaches them
 * as well.
 */
export const gitWork: Service<
  HostOperationServices,
  ProjectRootServices & {
    backendLifecycle: BackendLifecycle<Backend>;
    browserWorkspaces: BrowserWorkspaceService;
    conversations: Conversations;
    gitContext: GitContextService;
    /**
     * Used together with sessionSupervisor by createCommitIdentityResolver, which receives the
     * whole services object. Neither appears by name in create, but commits would lose their
     * fallback author without them.
     */
    github: GitHub;
    projectAccess: ProjectAccess;
    projectCalls: ProjectClient;
    runtimeProjectRoots: AgentProjectAccessManager;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  create(context, services) {
    const { backendLifecycle, conversations, gitContext, projectCalls, projectRoots } = services;
    // Read once, at creation, so the calls must exist by then and must not be replaced later.
    const { calls } = conversations;
    const roots = services.runtimeProjectRoots;
    return {
      isProjectRootRegistered: projectRoots.isRegistered,
      authorizeProjectRoot: services.projectAccess.authorizeProjectRoot,
      getAllowedProjectRoots: projectRoots.trustedValues,
      // Callers pass only a path. That the sidecar is required is fixed here, so they cannot
      // register a folder under weaker conditions.
      registerProjectRoot: (path) =>
        roots.registerProjectRootWithDesktopRuntimes(path, { requireSidecar: true }),
      unregisterProjectRoot: roots.unregisterProjectRootFromDesktopRuntimes,
      conversations: calls,
      // The lookup is passed as a function, so the conversation and its project are fetched only
      // if usesExternalGitHost calls it. For a conversation with the project_id 'p1', it reads the
      // source of 'p1' and returns that source's provider.
      isSent: (checkout, conversationId) =>
        usesExternalGitHost(checkout, async () => {
          // A missing conversation and one without a project both end the lookup here: the empty
          // id is returned and no source is requested.
          const id = (await calls.fetchConversationForPromptContext(conversationId))?.project_id;
          return id && (await projectCalls.readProjectSource(id))?.provider;
        }),
      folders: new ConversationFolders((conversationId, folder) => {
        // The browser's conversations are looked up when a folder changes, not at creation. The
        // function is then called without its object, so it must not depend on `this`.
        const { bindConversationProjectPath } = services.browserWorkspaces.conversations;
        // Not awaited, because moving the browser tabs is secondary. If it fails, the conversation
        // keeps its new folder and only a warning is logged.
        bindConversationProjectPath(conversationId, folder).catch((error) => {
          console.warn(
            `The browser tabs of chat ${conversationId} could not be moved to its new folder ${folder}:`,
            error,
          );
        });
      }),
      gitContextService: gitContext,
      generateCommitDraft: createCommitDraftGenerator(backendLifecycle.current),
      ensureStarterBaseline,
      tellUser: createUserNotifier(context),
      resolveIdentity: createCommitIdentityResolver(services),
    };
  },
};

/**
 * What the services that answer the window about git work have in common: gitWork does the work,
 * and projectAccess tells when the project folders are loaded.
 */
interface GitWorkNeeds {
  gitWork: HostOperationServices;
  projectAccess: ProjectAccess;
}

/** Handles the window's requests about branches and worktrees, and about moving conversations between them. */
export const gitWorktrees: Service<Unsubscribe, GitWorkNeeds> = {
  // Passes gitWork on as it is, so worktree requests use the same folder checks and conversation
  // calls as the other git services.
  create: ({ shell }, { gitWork, projectAccess }) =>
    setupGitContextIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      gitWork,
    ),
  close: (cleanUp) => cleanUp(),
};

/**
 * Commits may have been merged on the git host while the application was closed. Pulls them into the project folders.
 */
export const dueMerges: Service<
  Unsubscribe,
  GitWorkNeeds & ProjectRootServices & { credentialBroker: ForgeCredentialBroker }
> = {
  // Nothing is pulled at creation. The work starts when the window sends followMerges, and not
  // before the folders are loaded, because the loop would otherwise miss those that are still to
  // come. The request is answered after the last folder.
  create: ({ shell }, { credentialBroker, gitWork, projectAccess, projectRoots }) =>
    delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders).handle(
      branchChannels.followMerges,
      async () => {
        // tellUser is optional in HostOperationServices. Without it, merges are pulled silently.
        const tellUser = (message: string) => gitWork.tellUser?.(message);
        // Handles one folder after the other, as each step is awaited. With folders A and B, all
        // three steps for A are done before B begins.
        for (const folder of projectRoots.values()) {
          // Comes before the pull, since git may need the helper to reach the host and finds it
          // through the command stored in the folder. A failure is only logged, because the pull
          // can still succeed, for example with a host that doesn't use this helper.
          await updateCredentialHelperPath(folder, credentialBroker.helperCommand()).catch(
            (error) =>
              console.warn(`Could not update git's credential helper in ${folder}:`, error),
          );
          // Done before the pull, so that it starts without the records of chats whose worktree is
          // gone.
          await deleteRecordsOfChatsWithoutWorktree(folder);
          await pullMergedCommits(folder, tellUser);
        }
      },
    ),
  close: (cleanUp) => cleanUp(),
};

/** Handles the git actions of the panel that shows a conversation's checkout. */
export const gitActions: Service<
  Unsubscribe,
  GitWorkNeeds & { checkoutServices: CheckoutServices; github: GitHub }
> = {
  // Copies gitWork into a new object, so the windows and the other additions stay out of the
  // shared one. An addition wins over an entry of the same name in gitWork because it comes after
  // the spread.
  create: ({ shell }, { checkoutServices, github, gitWork, projectAccess }) =>
    setupGitActionServiceIpc(
      delayRequestsUntilProjectFoldersAreLoaded(shell.channels, projectAccess.folders),
      new GitActionService({
        ...gitWork,
        windows: shell.windows,
        readProjectSource: checkoutServices.readProjectSource,
        // The GitHub connection comes last for the same reason: it replaces an entry named github
        // that checkoutServices may contain.
        registerProjectAnew: (projectId) =>
          updateRepositoryRecordInCloud(projectId, {
            ...checkoutServices,
            github: github.connection,
          }),
      }),
    ),
  close: (cleanUp) => cleanUp(),
};

/** Runs host actions, which are actions on this computer that collaborators and agents request. */
export const hostOperations: Service<
  HostOperationRouter,
  Pick<GitWorkNeeds, 'gitWork'> & {
    codeBackups: CodeBackups;
    permissions: PermissionPrompts;
    sessionSupervisor: DesktopSessionSupervisor;
  }
> = {
  // The broker taken from permissions belongs to the permission prompts and is not the credential
  // broker for git.
  create({ apiBaseUrl }, { codeBackups, gitWork, permissions: { broker }, sessionSupervisor }) {
    const { getAccessToken } = sessionSupervisor;
    // Uses the same entry point as the end of a turn, so a host action that asks for a backup gets
    // the same treatment as a finished turn. Only the conversation's ID is needed.
    const backUp = (conversationId: string) => codeBackups.backups.turnEnded(conversationId);
    // backUp is added to a copy, so only the router gets it. The worktree requests and git
    // actions, which use gitWork as well, do not see it.
    return new HostOperationRouter(
      { ...gitWork, backUp },
      createCollaboratorPermissionPrompt({ apiBaseUrl, getAccessToken, broker }),
    );
  },
};
