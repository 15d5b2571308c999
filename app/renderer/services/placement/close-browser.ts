import { cloudApi } from '../cloud/cloud-api';
import { browserWorkspaces } from '../platform/main-process';
import { isNotFound } from '../session/api-error';

/** The chat is gone, and its pages go. */
export function removeBrowser(conversationId: string): void {
  browserWorkspaces()
    ?.teardownConversation?.(conversationId)
    .catch(() => {});
}

/** Chats that this window knows as archived. What runs beside them now was started since. */
const rested = new Set<string>();

/** The chat is archived. Its dev server ends, unless another chat needs it. */
function restBrowser(conversationId: string): void {
  rested.add(conversationId);
  browserWorkspaces()
    ?.restConversation?.(conversationId)
    .catch(() => {});
}

/** The chat was archived or has come back, maybe on another device. */
export function followArchiving(conversationId: string, isArchived: boolean): void {
  if (isArchived) restBrowser(conversationId);
  else rested.delete(conversationId);
}

/**
 * For when news were missed: of chats that were archived or deleted meanwhile, nothing runs on. The pages of
 * one that is gone stay, as it may be another account's.
 */
export async function restLeftBrowsers(): Promise<void> {
  const answer = await browserWorkspaces()?.listBusyConversations?.();
  if (!answer?.success) return;
  for (const id of answer.conversationIds) {
    const isArchived = !(await cloudApi.isConversationActive(id));
    if (!isArchived || !rested.has(id)) followArchiving(id, isArchived);
  }
}

/** Another computer may have deleted the chat first: then it is out of the way as well. */
async function unlessGone(change: Promise<unknown>): Promise<void> {
  try {
    await change;
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
}

/** Waits for no browser: a deleted chat that is still open looks like one that was taken away. */
export async function deleteConversationWithBrowser(conversationId: string): Promise<void> {
  await unlessGone(cloudApi.deleteConversation(conversationId));
  removeBrowser(conversationId);
}

export async function archiveConversationWithBrowser(conversationId: string): Promise<void> {
  await unlessGone(cloudApi.updateConversation(conversationId, { status: 'archived' }));
  restBrowser(conversationId);
}

/** Ends what runs beside the project's chats; fails when it can't. */
export async function closeProjectBrowsers(projectId: string, path?: string | null): Promise<void> {
  const answer = await browserWorkspaces()?.teardownProject?.({ projectId, projectPath: path });
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Failed to stop the project preview.');
  }
}
