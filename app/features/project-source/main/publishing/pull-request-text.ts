import { createHash } from 'node:crypto';
import { shortenPublicationDiff } from './publication-drafts';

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
const marked = (body: string, title: string, digest = digestOf(body)) =>
  `${body}\n\n<!-- vostrel-generated-pr:v1 title=${title} body=${digest} -->`;

function readMarked(body: string) {
  const [marker, title, digest] = MARKER.exec(body) ?? [];
  return marker && title && digest ? { text: body.slice(0, -marker.length), title, digest } : null;
}

/** Returns the new title and description for an open pull request. Leaves out what the user has changed himself. */
export function generatedPrTextUpdate(
  { title, body }: PullRequestText,
  next: PullRequestText,
): Partial<PullRequestText> {
  const written = readMarked(body.trim());
  if (!written) return {};
  const isTitleOurs = written.title === digestOf(title);
  const isBodyOurs = written.digest === digestOf(written.text);
  const newTitle = isTitleOurs && next.title !== title ? next.title : null;
  const drafted = readMarked(next.body.trim());
  // Doesn't mark the title as generated if the user has written it.
  const nextBody =
    drafted && !isTitleOurs ? marked(drafted.text, '-', drafted.digest) : next.body.trim();
  const newBody = isBodyOurs && nextBody !== body.trim() ? nextBody : null;
  return {
    ...(newTitle !== null && { title: newTitle }),
    ...(newBody !== null && { body: newBody }),
    ...(newTitle !== null &&
      newBody === null && { body: marked(written.text, digestOf(newTitle), written.digest) }),
  };
}

/** The information about a branch from which a model writes the text. */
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

const LONGEST_USER_TEXT = 8000;

function addVerificationSummary(userText: string | null, summary = ''): string {
  const note = summary
    ? `Observed focused verification for this work: ${summary}`.slice(0, LONGEST_USER_TEXT)
    : '';
  const room = LONGEST_USER_TEXT - (note ? note.length + 2 : 0);
  const text = (userText ?? '').slice(0, Math.max(0, room));
  return [text, note].filter(Boolean).join('\n\n');
}

/** Drafts the title and the description if they are empty. Adds the comment that marks a generated description. */
export async function draftPublicationPr<Request extends PullRequestEvidence>(
  request: Request,
  generate: (request: Request) => Promise<PullRequestText>,
  supplied: SuppliedText = {},
): Promise<PullRequestText> {
  let title = supplied.title?.trim() ?? '';
  let body = supplied.body?.trim() ?? '';
  const isTitleOurs = !title || supplied.generatedText === true;
  const isBodyOurs = !body || supplied.generatedText === true;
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
      branch_diff_summary: shortenPublicationDiff(branch_diff_summary),
      working_tree_diff: shortenPublicationDiff(working_tree_diff),
    });
    title ||= drafted.title.trim();
    body ||= drafted.body.trim();
  }
  if (!title || !body) {
    throw new Error('Could not draft PR text. Try again or enter it manually.');
  }
  const { verificationWarning: warning } = supplied;
  if (warning) body += `\n\nVerification warning: ${warning}`;
  if (isBodyOurs) body = marked(body, isTitleOurs ? digestOf(title) : '-');
  return { title, body };
}
