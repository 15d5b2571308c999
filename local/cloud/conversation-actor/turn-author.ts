/**
 * Returns the ID of the user for whom a turn works: the last collaborator who has started or steered it, or the host if
 * there is none.
 */
export const getIdOfLastCollaboratorToPrompt = (
  promptAuthorIds: readonly string[],
  fallbackHostId: string,
): string => promptAuthorIds.findLast((id) => id !== fallbackHostId) ?? fallbackHostId;
