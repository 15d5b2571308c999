import { isRefusal } from '../session/api-error';

const deleted = new Set<string>();

/**
 * The user deletes a chat or a project in this window. The service tells of it as of one that was taken
 * away, and often before it answers.
 */
export async function deleteHere(id: string, work: () => Promise<void>): Promise<void> {
  deleted.add(id);
  try {
    await work();
  } catch (error) {
    // Without an answer it may be gone all the same.
    if (isRefusal(error)) deleted.delete(id);
    throw error;
  }
}

export const wasDeletedHere = (id: string): boolean => deleted.has(id);
