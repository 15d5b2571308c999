import type { CreatePullRequest } from './pull-requests';

/** A request by the cloud service's code review to create or update the pull request of a reviewed commit. */
export interface Checkpoint extends CreatePullRequest {
  action: string;
  number: number | null;
  reviewedSha: string;
  /** Set if the branch has newer commits than the reviewed one. */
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
/** The limit for the whole request body that contains the comment. */
const MOST_BYTES = 65_536;

export const findMarked = (comments: readonly ReviewComment[]): ReviewComment | undefined =>
  comments.find(({ body }) => body.includes(MARKER));

const fits = (body: string) => Buffer.byteLength(JSON.stringify({ body })) <= MOST_BYTES;

/** Shortens a text so that GitHub accepts it. Characters outside the Latin script need more bytes. */
export function cutToRequest(text: string): string {
  let [whole, tooLong] = [0, text.length + 1];
  while (tooLong - whole > 1) {
    const middle = Math.floor((whole + tooLong) / 2);
    if (fits(text.slice(0, middle))) whole = middle;
    else tooLong = middle;
  }
  // Removes the first half of a character that was cut in two.
  return text.slice(0, whole).replace(/[\uD800-\uDBFF]$/, '');
}

const OUTSTANDING = 'Outstanding review findings (verify against the current code before acting):';
const RESOLVED = 'Earlier review findings were rechecked and are resolved or stale.';

/** Returns the text of the one comment on a pull request that lists the review's findings. */
export function findingsComment(
  { findings, previousSha, reviewedSha }: Checkpoint,
  remoteHead: string,
  more: { headLine?: string; heading?: string } = {},
): string {
  const observed = previousSha
    ? `Observed earlier reviewed commit: ${reviewedSha}`
    : `Observed commit: ${remoteHead}`;
  const lines = [
    MARKER,
    observed,
    ...(more.headLine ? [more.headLine] : []),
    '',
    more.heading ?? (findings.length > 0 ? OUTSTANDING : RESOLVED),
    ...findings.map((finding, place) => `${place + 1}. ${finding}`),
  ];
  return lines.join('\n').slice(0, MOST_CHARACTERS);
}

/** Throws unless the reviewed commit is valid and matches the earlier commit, if there is one. */
export function assertReviewed({ reviewedSha, previousSha }: Checkpoint): void {
  if (/^[0-9a-f]{40,64}$/.test(reviewedSha) && (!previousSha || previousSha === reviewedSha))
    return;
  throw new Error('The reviewed PR head could not be verified.');
}
