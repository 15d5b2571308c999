/**
 * Returns the ID of the last collaborator who has started or steered a turn, or the host's ID if no collaborator has.
 */
export const getIdOfLastCollaboratorToPrompt = (
  promptAuthorIds: readonly string[],
  fallbackHostId: string,
): string => promptAuthorIds.findLast((id) => id !== fallbackHostId) ?? fallbackHostId;
