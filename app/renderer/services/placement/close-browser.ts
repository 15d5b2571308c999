import { cloudApi } from '../cloud/cloud-api';
import { getBrowserWorkspacesApi } from '../platform/main-process';
import { isNotFound } from '../session/api-error';

/** Closes the browser tabs of a deleted chat. */
export function closeBrowserTabs(conversationId: string): void {
  getBrowserWorkspacesApi()
    ?.teardownConversation?.(conversationId)
    .catch(() => {});
}

/**
 * The archived chats whose development servers have already been stopped. If one of these chats has a running server
 * again, that server was started later, and must not be stopped.
 */
const stoppedChats = new Set<string>();

/** Stops the development server of an archived chat, unless another chat uses the same server. */
function stopPreview(conversationId: string): void {
  stoppedChats.add(conversationId);
  getBrowserWorkspacesApi()
    ?.restConversation?.(conversationId)
    .catch(() => {});
}

/**
 * Must be called when a chat was archived or restored, possibly on another device. Stops the development server of an
 * archived chat.
 */
export function stopPreviewIfArchived(conversationId: string, isArchived: boolean): void {
  if (isArchived) stopPreview(conversationId);
  else stoppedChats.delete(conversationId);
}

/**
 * Stops the development servers of chats that were archived or deleted while the window was offline. Keeps the browser
 * tabs of these chats, because a chat that can't be found may belong to another account.
 */
export async function stopPreviewsOfRemovedChats(): Promise<void> {
  const answer = await getBrowserWorkspacesApi()?.listBusyConversations?.();
  if (!answer?.success) return;
  for (const id of answer.conversationIds) {
    const isArchived = !(await cloudApi.isConversationActive(id));
    if (!isArchived || !stoppedChats.has(id)) stopPreviewIfArchived(id, isArchived);
  }
}

/** Waits for a request that archives or deletes a chat. Ignores the error if the chat was already deleted elsewhere. */
async function ignoreMissingChat(change: Promise<unknown>): Promise<void> {
  try {
    await change;
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
}

/**
 * Deletes a chat. Doesn't wait for its browser tabs to close, so that the caller can leave the chat's page immediately.
 * Otherwise, that page would report that the user has lost access to the chat.
 */
export async function deleteConversationAndCloseBrowserTabs(conversationId: string): Promise<void> {
  await ignoreMissingChat(cloudApi.deleteConversation(conversationId));
  closeBrowserTabs(conversationId);
}

export async function archiveConversationAndStopPreview(conversationId: string): Promise<void> {
  await ignoreMissingChat(cloudApi.updateConversation(conversationId, { status: 'archived' }));
  stopPreview(conversationId);
}

/** Stops the previews of all chats in a project and closes their browser tabs. Throws an error if that fails. */
export async function closeProjectPreviews(
  projectId: string,
  projectFolder?: string | null,
): Promise<void> {
  const answer = await getBrowserWorkspacesApi()?.teardownProject?.({
    projectId,
    projectPath: projectFolder,
  });
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Failed to stop the project preview.');
  }
}
