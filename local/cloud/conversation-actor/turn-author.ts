/**
 * Returns the ID of the user for whom a turn works: the last collaborator who has started or steered it, or the host if
 * there is none.
 */
export const getLastCollaboratorOrHostId = (
  promptAuthorIds: readonly string[],
  hostId: string,
): string => promptAuthorIds.findLast((id) => id !== hostId) ?? hostId;
