import { isNonRetryableApiError } from '../session/api-error';

const deletedIds = new Set<string>();

/**
 * Deletes a chat or project, and remembers its ID. The service reports a deleted item in the same way as one to which
 * the user has lost access, and the ID lets the window tell them apart.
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
