import { LARGEST_RESPONSE_BYTES } from '../github/http';

const STATUS_LINE = /^HTTP\/(?:1\.[01]|2(?:\.0)?) (?<status>\d{3})[^\n]*?\r?\n/;
const EMPTY_LINE = /\r?\n\r?\n/;
const KEPT_HEADERS = ['x-ratelimit-remaining', 'x-ratelimit-reset', 'retry-after'];
const WITHOUT_BODY = [204, 205, 304];

/** Converts the output of `gh api --include` to a response. */
export function parseGitHubCliResponse(text: string, exitCode: number | null): Response {
  const statusLine = STATUS_LINE.exec(text);
  const emptyLine = EMPTY_LINE.exec(text);
  if (!statusLine || !emptyLine) throw new Error('Missing GitHub response status');
  const status = Number(statusLine.groups?.status);
  // A nonzero exit code doesn't always mean that the response is incomplete: `gh` also fails when GitHub responds with
  // an error status.
  const isComplete = exitCode === 0 || (exitCode !== null && status >= 400);
  if (status < 200 || status > 599 || !isComplete) throw new Error('Incomplete GitHub response');

  const headers = new Headers();
  for (const header of text.slice(statusLine[0].length, emptyLine.index).split('\n')) {
    const [name = '', ...value] = header.split(':');
    if (KEPT_HEADERS.includes(name.toLowerCase())) headers.set(name, value.join(':').trim());
  }
  const body = text.slice(emptyLine.index + emptyLine[0].length);
  if (Buffer.byteLength(body) > LARGEST_RESPONSE_BYTES) {
    throw new Error('GitHub response exceeds the limit');
  }
  return new Response(WITHOUT_BODY.includes(status) ? null : body, { status, headers });
}
