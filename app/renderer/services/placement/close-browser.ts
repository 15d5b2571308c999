import { cloudApi } from '../cloud/cloud-api';
import { browserWorkspaces } from '../platform/main-process';

/** What stays of the browser beside the chat keeps nobody from removing the chat. */
export async function deleteConversationWithBrowser(conversationId: string): Promise<void> {
  await cloudApi.deleteConversation(conversationId);
  await browserWorkspaces()
    ?.teardownConversation?.(conversationId)
    .catch(() => {});
}

/** Ends what runs beside the project's chats; fails when it can't. */
export async function closeProjectBrowsers(projectId: string, path?: string | null): Promise<void> {
  const answer = await browserWorkspaces()?.teardownProject?.({ projectId, projectPath: path });
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Failed to stop the project preview.');
  }
}
