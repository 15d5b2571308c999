import { isPermanentRefusal } from '../session/api-error';

const deletedIds = new Set<string>();

/**
 * Deletes a chat or project, and remembers its ID. The service sends the same event when the user loses access to an
 * item. The ID tells the window that the user has deleted the item.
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
