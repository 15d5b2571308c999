import { isNonRetryableApiError } from '../session/api-error';

const deletedIds = new Set<string>();

/**
 * Deletes a chat or project, and remembers its ID. Without the ID, the window couldn't tell a deleted item from one to
 * which the user has lost access, because the service reports both in the same way.
 */
export async function deleteChatOrProject(
  chatOrProjectId: string,
  requestDeletion: () => Promise<void>,
): Promise<void> {
  deletedIds.add(chatOrProjectId);
  try {
    await requestDeletion();
  } catch (error) {
    // Forgets the ID only if the service has refused the deletion. After any other error, the item may have been
    // deleted nevertheless.
    if (isNonRetryableApiError(error)) deletedIds.delete(chatOrProjectId);
    throw error;
  }
}

export const wasDeletedInThisWindow = (chatOrProjectId: string): boolean =>
  deletedIds.has(chatOrProjectId);
