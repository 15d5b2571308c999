import { cloudApi } from '../cloud/cloud-api';
import { browserWorkspaces } from '../platform/main-process';

/** Waits for no browser: a deleted chat that is still open looks like one that was taken away. */
export async function deleteConversationWithBrowser(conversationId: string): Promise<void> {
  await cloudApi.deleteConversation(conversationId);
  browserWorkspaces()
    ?.teardownConversation?.(conversationId)
    .catch(() => {});
}

/** Its dev server ends, unless another chat needs it. */
export async function archiveConversationWithBrowser(conversationId: string): Promise<void> {
  await cloudApi.updateConversation(conversationId, { status: 'archived' });
  browserWorkspaces()
    ?.restConversation?.(conversationId)
    .catch(() => {});
}

/** Ends what runs beside the project's chats; fails when it can't. */
export async function closeProjectBrowsers(projectId: string, path?: string | null): Promise<void> {
  const answer = await browserWorkspaces()?.teardownProject?.({ projectId, projectPath: path });
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Failed to stop the project preview.');
  }
}
