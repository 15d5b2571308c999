import { createHash } from 'node:crypto';
import { shortenDiffToExcerpts } from './publication-drafts';

export interface PullRequestText {
  title: string;
  body: string;
}

const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');

/**
 * Matches the comment at the end of each generated description. Its hashes show whether the user has changed the title
 * or description since. “-” stands for a title that the user has written.
 */
const MARKER = /\n\n<!-- vostrel-generated-pr:v1 title=([0-9a-f]{64}|-) body=([0-9a-f]{64}) -->$/;
const addMarker = (body: string, title: string, digest = digestOf(body)) =>
  `${body}\n\n<!-- vostrel-generated-pr:v1 title=${title} body=${digest} -->`;

function parseMarkedText(body: string) {
  const [marker, title, digest] = MARKER.exec(body) ?? [];
  return marker && title && digest ? { text: body.slice(0, -marker.length), title, digest } : null;
}

/** Returns the new title and description for an open pull request. Leaves out the parts that the user has changed. */
export function generatedPrTextUpdate(
  { title, body }: PullRequestText,
  newText: PullRequestText,
): Partial<PullRequestText> {
  // The description ends with a marker, which contains hashes of the generated title and text. If a hash doesn't match,
  // the user has changed this part.
  const current = parseMarkedText(body.trim());
  if (!current) return {};
  const update: Partial<PullRequestText> = {};

  const isTitleGenerated = current.title === digestOf(title);
  if (isTitleGenerated && newText.title !== title) update.title = newText.title;

  const isBodyGenerated = current.digest === digestOf(current.text);
  if (isBodyGenerated) {
    let nextBody = newText.body.trim();
    const drafted = parseMarkedText(nextBody);
    // A title that the user wrote has no hash, so the marker contains "-" instead.
    if (drafted && !isTitleGenerated) nextBody = addMarker(drafted.text, '-', drafted.digest);
    if (nextBody !== body.trim()) update.body = nextBody;
  }

  // The marker in the description contains a hash of the title, so it has to be updated together with the title.
  if (update.title !== undefined && update.body === undefined) {
    update.body = addMarker(current.text, digestOf(update.title), current.digest);
  }
  return update;
}

interface PullRequestEvidence {
  branch_diff_summary?: string;
  working_tree_diff?: string;
  latest_user_text: string | null;
}

export interface SuppliedText {
  title?: string | null;
  body?: string | null;
  /** Whether a model has written the title and the description. */
  generatedText?: boolean;
  verificationSummary?: string;
  verificationWarning?: string;
}

const MAX_USER_TEXT_LENGTH = 8000;

function addVerificationSummary(userText: string | null, summary = ''): string {
  const text = userText ?? '';
  if (!summary) return text.slice(0, MAX_USER_TEXT_LENGTH);
  const note = `Observed focused verification for this work: ${summary}`.slice(
    0,
    MAX_USER_TEXT_LENGTH,
  );
  const separator = '\n\n';
  const remainingLength = MAX_USER_TEXT_LENGTH - note.length - separator.length;
  const shortenedText = text.slice(0, Math.max(0, remainingLength));
  return shortenedText ? shortenedText + separator + note : note;
}

/** Drafts the title and the description if they are empty. Adds the comment that marks a generated description. */
export async function draftPublicationPr<Request extends PullRequestEvidence>(
  request: Request,
  generate: (request: Request) => Promise<PullRequestText>,
  supplied: SuppliedText = {},
): Promise<PullRequestText> {
  let title = supplied.title?.trim() ?? '';
  let body = supplied.body?.trim() ?? '';
  const isTitleGenerated = !title || supplied.generatedText === true;
  const isBodyGenerated = !body || supplied.generatedText === true;
  if (!title || !body) {
    const { branch_diff_summary = '', working_tree_diff = '', latest_user_text } = request;
    if (!branch_diff_summary.trim() && !working_tree_diff.trim()) {
      throw new Error(
        'No change evidence is available to draft PR text. Commit the intended changes or enter PR text explicitly.',
      );
    }
    const drafted = await generate({
      ...request,
      latest_user_text: addVerificationSummary(latest_user_text, supplied.verificationSummary),
      branch_diff_summary: shortenDiffToExcerpts(branch_diff_summary),
      working_tree_diff: shortenDiffToExcerpts(working_tree_diff),
    });
    title ||= drafted.title.trim();
    body ||= drafted.body.trim();
  }
  if (!title || !body) {
    throw new Error('Could not draft PR text. Try again or enter it manually.');
  }
  const { verificationWarning: warning } = supplied;
  if (warning) body += `\n\nVerification warning: ${warning}`;
  // The marker contains hashes of the generated parts, which later show whether the user has changed them.
  if (isBodyGenerated) body = addMarker(body, isTitleGenerated ? digestOf(title) : '-');
  return { title, body };
}
