/*
 * Turns a local folder into a project: the desktop side inspects the folder, the cloud service
 * creates the project, and the app opens it. Two optional steps follow, which create a GitHub
 * repository and a chat for the setup. The project is opened before them, so it stays within reach
 * if they fail. Navigation and sidebar updates go through the callbacks in `ProjectCreation`, so
 * the code here doesn't depend on the pages.
 */
import type { QueryClient } from '@tanstack/react-query';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { writeProjectQuery } from '../services/placement/project-query';
import { getProjectFoldersApi } from '../services/platform/main-process';
import { showAlert } from '../services/show-alert';
import { storeProjectPermissionMode } from '../services/stored-permission-mode';
import { createRepositoryAfterProjectCreation } from './create-github-repository';
import type { CreateProjectOptions } from './create-project-options';
import { findOrCreateSetupChat, type NewChatDefaults, SetupChatError } from './setup-chat';
import { markProjectSetupInProgress } from './unfinished-setup';

export interface ProjectCreation {
  client: QueryClient;
  /** Opens the project with a new chat. Returns a function that tells whether that chat's page is still open. */
  openProject(project: Project): () => boolean;
  openConversation(conversation: Conversation): void;
  invalidateSidebar(): void;
  /** Returns the account's defaults for new chats. */
  newChatDefaults(): NewChatDefaults;
}

/**
 * Also throws if the desktop API is missing, because the undefined answer fails the same check.
 */
async function inspectProjectCheckout(folderPath: string) {
  const folder = await getProjectFoldersApi()?.getProjectCheckoutRegistration(folderPath, 'import');
  if (!folder?.success) throw new Error(folder?.error || 'Selected folder could not be inspected.');
  return folder;
}

/**
 * Splits at both kinds of slashes and takes the last part that isn't empty: `/home/me/shop/` gives
 * “shop”, although its last part is empty. A path without such a part, like `/`, is returned
 * unchanged.
 */
const getFolderName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** Creates a project for a folder, and opens it. */
export async function createProject(
  folderPath: string,
  {
    setupDevEnvironment,
    mayReuseSetupChat: resumesSetup = false,
    asksFirst,
    displayName,
    sourceProvider,
  }: CreateProjectOptions,
  { client, openProject, openConversation, invalidateSidebar, newChatDefaults }: ProjectCreation,
): Promise<Project> {
  // Set before the first request, so that an attempt that is cut off, for example by closing the
  // app, leaves the mark behind. The `finally` block clears it after a success and after an error.
  const forgetSetup = setupDevEnvironment ? markProjectSetupInProgress(folderPath) : null;
  try {
    const { checkout, repository, managed_source_eligible, project_origin } =
      await inspectProjectCheckout(folderPath);
    const { local_path: localPath } = checkout;
    // If the folder already has a repository or isn't eligible, the user's choice of a host is
    // left out of the request.
    const canChooseGitHost = managed_source_eligible && !repository;
    // A display name made of spaces is empty after `trim`, so the folder's name is used instead.
    let project = await cloudApi.createProject({
      name: displayName?.trim() || getFolderName(localPath),
      checkout,
      repository,
      managed_source_eligible,
      project_origin,
      ...(canChooseGitHost && sourceProvider && { source_provider: sourceProvider }),
    });
    // Done before the project is opened, so that its page can find it in the query cache.
    await writeProjectQuery(client, project);
    // The folder may belong to an existing project. If that project already has chats, it keeps its permission mode.
    if (asksFirst && !project.conversation_count)
      storeProjectPermissionMode(project.id, 'ask_first');
    const isStillThere = openProject(project);
    invalidateSidebar();
    if (!setupDevEnvironment) {
      // Failing to register the folder is harmless, because it is registered again before an agent uses it.
      void getProjectFoldersApi()
        ?.registerProjectPath(localPath)
        .catch(() => {});
    }
    // Goes by the host in the service's answer rather than by `sourceProvider`, so it also covers
    // a project for which the user made no choice.
    if (project.source_provider === 'github' && managed_source_eligible) {
      const step = await createRepositoryAfterProjectCreation(project, localPath);
      project = step.project;
      await writeProjectQuery(client, project);
      // A failure of this step is only reported, and the setup continues with the project.
      if (step.message) showAlert(step.message);
    }
    if (!setupDevEnvironment) return project;
    const conversation = await findOrCreateSetupChat(
      project,
      localPath,
      newChatDefaults(),
      resumesSetup,
    ).catch((error) => {
      // The separate error type lets a caller distinguish a failed chat from a failed project,
      // which already exists at this point.
      throw new SetupChatError(getFailureMessage(error, 'The chat could not be created.'));
    });
    // Opening the chat would pull the user away from a page they have gone to since, so in that
    // case only the sidebar is updated.
    if (isStillThere()) openConversation(conversation);
    else invalidateSidebar();
    return project;
  } finally {
    forgetSetup?.();
  }
}
