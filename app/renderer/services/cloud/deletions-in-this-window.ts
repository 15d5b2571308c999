import { isPermanentRefusal } from '../session/api-error';

const deletedIds = new Set<string>();

/**
 * Deletes a chat or project, and remembers its ID. The service sends the same event for a deleted item as for one to
 * which the user has lost access. The stored ID lets the window distinguish the two.
 */
export async function deleteAndRecordId(
  id: string,
  deleteItem: () => Promise<void>,
): Promise<void> {
  deletedIds.add(id);
  try {
    await deleteItem();
  } catch (error) {
    // Forgets the ID only if the service has refused the deletion. After other errors, the item may have been deleted.
    if (isPermanentRefusal(error)) deletedIds.delete(id);
    throw error;
  }
}

export const wasDeletedInThisWindow = (id: string): boolean => deletedIds.has(id);
