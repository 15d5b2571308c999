import { RepositoryFailure } from './repository-failure';

/** The beginning of the comment that contains the findings of Vostrel's code review. */
const MARKER = '<!-- vostrel-post-code-findings:v1 -->';

export function assertCommentContainsReviewFindings(commentBody: string): void {
  if (commentBody.startsWith(MARKER)) return;
  throw new RepositoryFailure('INVALID_ARGUMENT', 'A system findings comment is required.');
}

/** Throws an error unless the existing comment contains findings of Vostrel's code review. */
export function assertCommentMayBeReplaced(existingCommentBody: string | undefined): void {
  if (existingCommentBody?.startsWith(MARKER)) return;
  throw new RepositoryFailure('ACCESS_DENIED', 'The existing findings comment is unavailable.');
}
