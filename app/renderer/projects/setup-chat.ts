/*
 * Prepares the chat in which an agent sets up a project. The folder is registered first, then an
 * unused chat is reused or a new one created, and last the prompt is put into the outbox. Nothing
 * is sent from here.
 */
import { withDeadline } from '../../../base/common/deadline';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import { getProjectFoldersApi } from '../services/platform/main-process';
import { saveSetupKickoff } from './setup-kickoff-outbox';

const SETUP_PROMPT =
  'Set up the development environment for this project and get a preview running.';
const REGISTRATION_MS = 15_000;
const REGISTRATION_LATE = 'Vostrel is still preparing the project folder.';

/** Thrown if the project was created, but the chat for its setup was not. */
export class SetupChatError extends Error {
  /**
   * Differs from the class name, so code that compares `name` has to use this string.
   */
  override readonly name = 'SetupNotBegun';
}

export interface NewChatDefaults {
  model_selection?: unknown;
  default_coding_executor?: unknown;
}

/** Registers the folder in the main process, because agents only work in known folders. */
async function registerImportedProjectPath(folderPath: string): Promise<void> {
  const registered = await withDeadline(
    () => getProjectFoldersApi()?.registerProjectPath(folderPath),
    REGISTRATION_MS,
    REGISTRATION_LATE,
  );
  if (registered?.success) return;
  // Reached if the desktop API is absent and the call therefore gives undefined.
  if (!registered) throw new Error('Project path registration is unavailable.');
  throw new Error(
    registered.error
      ? `Project path registration failed: ${registered.error}`
      : 'Project path registration failed.',
  );
}

async function findUnusedConversation(projectId: string): Promise<Conversation | undefined> {
  // Asks for a single chat, so the result is undefined if that one already has messages.
  const { conversations } = await cloudApi.listConversations({ projectId, limit: 1 });
  return conversations.find(({ last_message_at }) => !last_message_at);
}

/** Creates the chat in which an agent sets up the project, and stores its first prompt. */
export async function findOrCreateSetupChat(
  project: Project,
  localPath: string,
  defaults: NewChatDefaults,
  mayReuseChat: boolean,
): Promise<Conversation> {
  // Must succeed before a chat is created; otherwise a failed registration would leave a chat
  // without a usable folder.
  await registerImportedProjectPath(localPath);
  let conversation = mayReuseChat ? await findUnusedConversation(project.id) : undefined;
  // `permission_mode` follows the spread, so `defaults` cannot replace it.
  conversation ??= await cloudApi.createConversation({
    project_id: project.id,
    ...(project.checkout_binding_id && { checkout_binding_id: project.checkout_binding_id }),
    ...defaults,
    permission_mode: 'full_access',
  });
  // The message id is derived from the chat, so a repeated call for chat `c1` stores `setup:c1`
  // again instead of a second, different prompt.
  saveSetupKickoff({
    conversationId: conversation.id,
    message: SETUP_PROMPT,
    clientMessageId: `setup:${conversation.id}`,
  });
  return conversation;
}
