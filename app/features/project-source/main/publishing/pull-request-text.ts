import { createHash } from 'node:crypto';
import { shortenPublicationDiff } from './publication-drafts';

export interface PullRequestText {
  title: string;
  body: string;
}

const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');

/** Ends each body that nobody has written, so that a later draft knows what it may replace. */
const MARKER = /\n\n<!-- vostrel-generated-pr:v1 title=([0-9a-f]{64}|-) body=([0-9a-f]{64}) -->$/;
const marked = (body: string, title: string, digest = digestOf(body)) =>
  `${body}\n\n<!-- vostrel-generated-pr:v1 title=${title} body=${digest} -->`;

function readMarked(body: string) {
  const [marker, title, digest] = MARKER.exec(body) ?? [];
  return marker && title && digest ? { text: body.slice(0, -marker.length), title, digest } : null;
}

/** What of an open pull request may be written anew: only what still stands as it was drafted. */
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
  // The user's own title stays the user's.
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

/** What a model is told of the branch. */
interface PullRequestEvidence {
  branch_diff_summary?: string;
  working_tree_diff?: string;
  latest_user_text: string | null;
}

export interface SuppliedText {
  title?: string | null;
  body?: string | null;
  /** A model has written them before. */
  generatedText?: boolean;
  verificationSummary?: string;
  verificationWarning?: string;
}

const LONGEST_USER_TEXT = 8000;

function whatTheUserSaid(said: string | null, summary = ''): string {
  const note = summary
    ? `Observed focused verification for this work: ${summary}`.slice(0, LONGEST_USER_TEXT)
    : '';
  const room = LONGEST_USER_TEXT - (note ? note.length + 2 : 0);
  const text = (said ?? '').slice(0, Math.max(0, room));
  return [text, note].filter(Boolean).join('\n\n');
}

/** Fills what was left empty, and marks what nobody has written. */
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
      latest_user_text: whatTheUserSaid(latest_user_text, supplied.verificationSummary),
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
