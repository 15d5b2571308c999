import type { CreatePullRequest } from './pull-requests';

/** A request of the cloud service's code review. It creates or updates the pull request for a reviewed commit. */
export interface ReviewStep extends CreatePullRequest {
  action: string;
  number: number | null;
  reviewedSha: string;
  /** The reviewed commit, if the branch has newer commits by now. Otherwise null. */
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
const MOST_CHARACTERS = 55_000;
/** The maximum size of a request with a comment, in bytes. */
const MOST_BYTES = 65_536;

export const findFindingsComment = (
  comments: readonly ReviewComment[],
): ReviewComment | undefined => comments.find(({ body }) => body.includes(MARKER));

const fits = (body: string) => Buffer.byteLength(JSON.stringify({ body })) <= MOST_BYTES;

/**
 * Shortens a text to the maximum size of a request. The size is measured in bytes, because many characters need
 * several.
 */
export function truncateToRequestLimit(text: string): string {
  let [whole, tooLong] = [0, text.length + 1];
  while (tooLong - whole > 1) {
    const middle = Math.floor((whole + tooLong) / 2);
    if (fits(text.slice(0, middle))) whole = middle;
    else tooLong = middle;
  }
  // Removes an incomplete character at the end.
  return text.slice(0, whole).replace(/[\uD800-\uDBFF]$/, '');
}

const OUTSTANDING = 'Outstanding review findings (verify against the current code before acting):';
const RESOLVED = 'Earlier review findings were rechecked and are resolved or stale.';

/** Returns the text of the comment that lists the review's findings. Each pull request has only one such comment. */
export function createFindingsComment(
  { findings, previousSha, reviewedSha }: ReviewStep,
  remoteHead: string,
  options: { headLine?: string; heading?: string } = {},
): string {
  const observed = previousSha
    ? `Observed earlier reviewed commit: ${reviewedSha}`
    : `Observed commit: ${remoteHead}`;
  const lines = [
    MARKER,
    observed,
    ...(options.headLine ? [options.headLine] : []),
    '',
    options.heading ?? (findings.length > 0 ? OUTSTANDING : RESOLVED),
    ...findings.map((finding, place) => `${place + 1}. ${finding}`),
  ];
  return lines.join('\n').slice(0, MOST_CHARACTERS);
}

/** Throws unless `reviewedSha` is a commit ID. If there is a `previousSha`, both must be the same. */
export function assertValidReviewedCommit({ reviewedSha, previousSha }: ReviewStep): void {
  if (/^[0-9a-f]{40,64}$/.test(reviewedSha) && (!previousSha || previousSha === reviewedSha))
    return;
  throw new Error('The reviewed PR head could not be verified.');
}
