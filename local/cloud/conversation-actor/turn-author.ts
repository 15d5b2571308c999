/** From a guest's first word on a turn is his, whoever speaks after him; the last of several counts. */
export const getTurnAuthorId = (authorIds: readonly string[], hostId: string): string =>
  authorIds.findLast((id) => id !== hostId) ?? hostId;
