/*
 * Turns a local folder into a cloud project. The desktop bridge inspects the folder, the cloud
 * service creates the project, and the project is written to the query client before it is opened.
 * With setup, the folder is then registered, and a new chat gets a stored first message. The
 * project is already open by then, so an error during setup rejects `createProject` although the
 * project exists.
 */
import type { QueryClient } from '@tanstack/react-query';
import { withDeadline } from '../../../../base/common/deadline';
import type { CreateProjectOptions } from '../../regions';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import { writeProjectQuery } from '../../services/placement/project-query';
import { saveSetupKickoff } from './setup-kickoff-outbox';
import { noteSetup } from './unfinished-setup';

const SETUP_PROMPT =
  'Set up the development environment for this project and get a preview running.';
/**
 * `REGISTRATION_LATE` repeats this limit in words, so both have to change together.
 */
const REGISTRATION_MS = 15_000;
const REGISTRATION_LATE =
  'Vostrel didn’t respond within 15 seconds. Your folder is still selected. Select Continue to try again.';
const WITHOUT_SETUP = 'The project was imported without setup.';

export interface ProjectCreation {
  client: QueryClient;
  /** Opens the project with a new chat. The answer tells later whether the user is still there. */
  openProject(project: Project): () => boolean;
  openConversation(conversation: Conversation): void;
  invalidateSidebar(): void;
  /** What the account has chosen for new chats. */
  newChatDefaults(): { model_selection?: unknown; default_coding_executor?: unknown };
}

/**
 * Without the bridge, the optional call gives undefined, which fails in the same way as an
 * unsuccessful answer but with the general message.
 */
async function inspectProjectCheckout(folderPath: string) {
  const folder = await window.DesktopBridge?.getProjectCheckoutRegistration(folderPath, 'import');
  if (!folder?.success) throw new Error(folder?.error || 'Selected folder could not be inspected.');
  return folder;
}

/** An agent works only where the main process knows the folder. */
async function registerImportedProjectPath(folderPath: string): Promise<void> {
  const registered = await withDeadline(
    () => window.DesktopBridge?.registerProjectPath(folderPath),
    REGISTRATION_MS,
    REGISTRATION_LATE,
  );
  if (registered?.success) return;
  // Undefined means that there is no bridge to ask, whereas an answer without success may bring
  // its own error text.
  if (!registered) throw new Error(`Project path registration is unavailable. ${WITHOUT_SETUP}`);
  throw new Error(
    registered.error
      ? `Project path registration failed: ${registered.error}`
      : `Project path registration failed. ${WITHOUT_SETUP}`,
  );
}

/**
 * Splits at both kinds of separators and skips empty parts, so '/work/app/' gives 'app'. For '/'
 * no part is left, and the path itself becomes the name.
 */
const nameOfFolder = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** Begins a chat in which an agent prepares the folder. */
async function setUpEnvironment(
  project: Project,
  localPath: string,
  newChatDefaults: ProjectCreation['newChatDefaults'],
): Promise<Conversation> {
  // Awaited before the chat is created, so that a folder that can't be registered leaves no chat
  // behind.
  await registerImportedProjectPath(localPath);
  // `permission_mode` comes after the spread defaults, so they can't override it. An empty binding
  // id leaves its key out of the request.
  const conversation = await cloudApi.createConversation({
    project_id: project.id,
    ...(project.checkout_binding_id && { checkout_binding_id: project.checkout_binding_id }),
    ...newChatDefaults(),
    permission_mode: 'full_access',
  });
  // The message id derives from the chat's id, so the same chat gets the same id each time.
  saveSetupKickoff({
    conversationId: conversation.id,
    message: SETUP_PROMPT,
    clientMessageId: `setup:${conversation.id}`,
  });
  return conversation;
}

/** Makes a project of a folder, and opens it. */
export async function createProject(
  folderPath: string,
  { setupDevEnvironment, displayName }: CreateProjectOptions,
  { client, openProject, openConversation, invalidateSidebar, newChatDefaults }: ProjectCreation,
): Promise<Project> {
  // Noted before the first await, so the note covers the whole attempt. The `finally` block
  // removes it after success and failure alike.
  const forgetSetup = setupDevEnvironment ? noteSetup(folderPath) : null;
  try {
    const { checkout, repository, managed_source_eligible, project_origin } =
      await inspectProjectCheckout(folderPath);
    const { local_path: localPath } = checkout;
    const project = await cloudApi.createProject({
      name: displayName?.trim() || nameOfFolder(localPath),
      checkout,
      repository,
      managed_source_eligible,
      project_origin,
    });
    await writeProjectQuery(client, project);
    const isStillThere = openProject(project);
    invalidateSidebar();
    if (!setupDevEnvironment) {
      // Whoever works there registers the folder again.
      void window.DesktopBridge?.registerProjectPath(localPath).catch(() => {});
      return project;
    }
    const conversation = await setUpEnvironment(project, localPath, newChatDefaults);
    // Setup takes several awaits, and the user may have gone elsewhere meanwhile. In that case the
    // chat isn't opened, and only the sidebar is refreshed.
    if (isStillThere()) openConversation(conversation);
    else invalidateSidebar();
    return project;
  } finally {
    forgetSetup?.();
  }
}
