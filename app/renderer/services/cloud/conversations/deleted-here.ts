const deleted = new Set<string>();

/**
 * The user deletes the chat in this window. The service tells of it as of one that was taken away, and
 * often before it answers.
 */
export async function deleteHere(conversationId: string, work: () => Promise<void>): Promise<void> {
  deleted.add(conversationId);
  try {
    await work();
  } catch (error) {
    deleted.delete(conversationId);
    throw error;
  }
}

export const wasDeletedHere = (conversationId: string): boolean => deleted.has(conversationId);
