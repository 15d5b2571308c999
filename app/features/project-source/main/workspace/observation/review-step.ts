import type { PullRequestToCreate } from './pull-requests';

/** A request from the cloud service's code review to create or update a pull request. */
export interface CodeReviewAction extends PullRequestToCreate {
  action: string;
  number: number | null;
  reviewedSha: string;
  previousSha: string | null;
  findings: string[];
}

export interface CheckpointResult {
  number: number;
  sha: string;
  url?: string;
  urlAliases?: string[];
  repository?: string;
  reused?: boolean;
  metadataUpdated?: boolean;
  findings?: string;
  recorded?: true;
  updated?: boolean;
  skipped?: true;
}

export interface ReviewComment {
  id: number;
  body: string;
}

const MARKER = '<!-- vostrel-post-code-findings:v1 -->';
const MAX_COMMENT_LENGTH = 55_000;
const MAX_REQUEST_BYTES = 65_536;

export const findCommentWithReviewMarker = (
  comments: readonly ReviewComment[],
): ReviewComment | undefined => comments.find(({ body }) => body.includes(MARKER));

const fits = (body: string) => Buffer.byteLength(JSON.stringify({ body })) <= MAX_REQUEST_BYTES;

/**
 * Shortens a text to the maximum size of a request. The size is measured in bytes, because many characters need
 * several.
 */
export function truncateCommentToFitRequest(comment: string): string {
  let fittingLength = 0;
  let excessiveLength = comment.length + 1;
  while (excessiveLength - fittingLength > 1) {
    const middle = Math.floor((fittingLength + excessiveLength) / 2);
    if (fits(comment.slice(0, middle))) fittingLength = middle;
    else excessiveLength = middle;
  }
  // Removes an incomplete character at the end.
  return comment.slice(0, fittingLength).replace(/[\uD800-\uDBFF]$/, '');
}

const OUTSTANDING = 'Outstanding review findings (verify against the current code before acting):';
const RESOLVED = 'Earlier review findings were rechecked and are resolved or stale.';

/** Returns the text of the comment that lists the review's findings. Each pull request has only one such comment. */
export function formatReviewComment(
  { findings, previousSha, reviewedSha }: CodeReviewAction,
  remoteHead: string,
  options: { headLine?: string; heading?: string } = {},
): string {
  // If `previousSha` is set, the branch may have newer commits, so the text says that an earlier commit was reviewed.
  const commitLine = previousSha
    ? `Observed earlier reviewed commit: ${reviewedSha}`
    : `Observed commit: ${remoteHead}`;
  const lines = [
    MARKER,
    commitLine,
    ...(options.headLine ? [options.headLine] : []),
    '',
    options.heading ?? (findings.length > 0 ? OUTSTANDING : RESOLVED),
    ...findings.map((finding, index) => `${index + 1}. ${finding}`),
  ];
  return lines.join('\n').slice(0, MAX_COMMENT_LENGTH);
}

/** Throws unless `reviewedSha` is a commit ID. If there is a `previousSha`, both must be the same. */
export function assertValidReviewedCommit({ reviewedSha, previousSha }: CodeReviewAction): void {
  const isCommitId = /^[0-9a-f]{40,64}$/.test(reviewedSha);
  const isConsistent = !previousSha || previousSha === reviewedSha;
  if (!isCommitId || !isConsistent) {
    throw new Error('The reviewed PR head could not be verified.');
  }
}
