import type { CreatePullRequest } from './pull-requests';

/** What a review by the cloud service asks of the pull request that it is about. */
export interface Checkpoint extends CreatePullRequest {
  action: string;
  number: number | null;
  reviewedSha: string;
  /** Set when a later commit than the reviewed one is there. */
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
/** Of the request in which it is sent. */
const MOST_BYTES = 65_536;

export const findMarked = (comments: readonly ReviewComment[]): ReviewComment | undefined =>
  comments.find(({ body }) => body.includes(MARKER));

const fits = (body: string) => Buffer.byteLength(JSON.stringify({ body })) <= MOST_BYTES;

/** The beginning of a text that GitHub takes; other scripts than Latin need more bytes. */
export function cutToRequest(text: string): string {
  let [whole, tooLong] = [0, text.length + 1];
  while (tooLong - whole > 1) {
    const middle = Math.floor((whole + tooLong) / 2);
    if (fits(text.slice(0, middle))) whole = middle;
    else tooLong = middle;
  }
  // No half of a character that takes two.
  return text.slice(0, whole).replace(/[\uD800-\uDBFF]$/, '');
}

const OUTSTANDING = 'Outstanding review findings (verify against the current code before acting):';
const RESOLVED = 'Earlier review findings were rechecked and are resolved or stale.';

/** The one comment in which a pull request keeps them. */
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

export function assertReviewed({ reviewedSha, previousSha }: Checkpoint): void {
  if (/^[0-9a-f]{40,64}$/.test(reviewedSha) && (!previousSha || previousSha === reviewedSha))
    return;
  throw new Error('The reviewed PR head could not be verified.');
}
