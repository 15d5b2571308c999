import { isPermanentRefusal } from '../session/api-error';

const deletedIds = new Set<string>();

/**
 * Deletes a chat or project, and remembers its ID. The service reports deletions in the same way as a loss of access,
 * so the window has to know which of them it has caused itself.
 */
export async function deleteAndRemember(
  id: string,
  deleteItem: () => Promise<void>,
): Promise<void> {
  deletedIds.add(id);
  try {
    await deleteItem();
  } catch (error) {
    // If there was no response, the service may have deleted the item nevertheless.
    if (isPermanentRefusal(error)) deletedIds.delete(id);
    throw error;
  }
}

export const wasDeletedInThisWindow = (id: string): boolean => deletedIds.has(id);
