import { LARGEST_RESPONSE_BYTES } from '../github/http';

const STATUS_LINE = /^HTTP\/(?:1\.[01]|2(?:\.0)?) (\d{3})[^\n]*?\r?\n/;
const EMPTY_LINE = /\r?\n\r?\n/;
const KEPT_HEADERS = ['x-ratelimit-remaining', 'x-ratelimit-reset', 'retry-after'];
const WITHOUT_BODY = [204, 205, 304];

/** Converts the output of `gh api --include` to a response. */
export function parseGitHubCliResponse(text: string, exitCode: number | null): Response {
  const [line = '', digits = ''] = STATUS_LINE.exec(text) ?? [];
  const end = EMPTY_LINE.exec(text);
  // Throws an error unless the response has a status line and an empty line after the headers. If there are no headers,
  // the empty line follows the status line directly.
  if (!line || !end || end.index < line.trimEnd().length) {
    throw new Error('Missing GitHub response status');
  }
  const status = Number(digits);
  const isWhole = exitCode === 0 || (exitCode !== null && status >= 400);
  if (status < 200 || status > 599 || !isWhole) throw new Error('Incomplete GitHub response');

  const headers = new Headers();
  for (const header of text.slice(line.length, end.index).split('\n')) {
    const [name = '', ...value] = header.split(':');
    if (KEPT_HEADERS.includes(name.toLowerCase())) headers.set(name, value.join(':').trim());
  }
  const body = text.slice(end.index + end[0].length);
  if (Buffer.byteLength(body) > LARGEST_RESPONSE_BYTES) {
    throw new Error('GitHub response exceeds the limit');
  }
  return new Response(WITHOUT_BODY.includes(status) ? null : body, { status, headers });
}
