import { withDeadline } from '../../../base/common/deadline';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import { projectFolders } from '../services/platform/main-process';
import { saveSetupKickoff } from './setup-kickoff-outbox';

const SETUP_PROMPT =
  'Set up the development environment for this project and get a preview running.';
const REGISTRATION_MS = 15_000;
const REGISTRATION_LATE =
  'Vostrel didn’t respond within 15 seconds. Your folder is still selected. Select Continue to try again.';
const WITHOUT_SETUP = 'The project was imported without setup.';

export interface NewChatDefaults {
  model_selection?: unknown;
  default_coding_executor?: unknown;
}

/** An agent works only where the main process knows the folder. */
async function registerImportedProjectPath(folderPath: string): Promise<void> {
  const registered = await withDeadline(
    () => projectFolders()?.registerProjectPath(folderPath),
    REGISTRATION_MS,
    REGISTRATION_LATE,
  );
  if (registered?.success) return;
  if (!registered) throw new Error(`Project path registration is unavailable. ${WITHOUT_SETUP}`);
  throw new Error(
    registered.error
      ? `Project path registration failed: ${registered.error}`
      : `Project path registration failed. ${WITHOUT_SETUP}`,
  );
}

/** The chat that the service had made when the application ended, before anybody knew of it. */
async function findUnusedConversation(projectId: string): Promise<Conversation | undefined> {
  const { conversations } = await cloudApi.listConversations({ projectId, limit: 1 });
  return conversations.find(({ last_message_at }) => !last_message_at);
}

/** Begins a chat in which an agent prepares the folder. */
export async function beginSetupChat(
  project: Project,
  localPath: string,
  defaults: NewChatDefaults,
  isResumed: boolean,
): Promise<Conversation> {
  await registerImportedProjectPath(localPath);
  const unused = isResumed ? await findUnusedConversation(project.id) : undefined;
  const conversation =
    unused ??
    (await cloudApi.createConversation({
      project_id: project.id,
      ...(project.checkout_binding_id && { checkout_binding_id: project.checkout_binding_id }),
      ...defaults,
      permission_mode: 'full_access',
    }));
  saveSetupKickoff({
    conversationId: conversation.id,
    message: SETUP_PROMPT,
    clientMessageId: `setup:${conversation.id}`,
  });
  return conversation;
}
