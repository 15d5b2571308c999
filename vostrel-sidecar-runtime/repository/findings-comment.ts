import { RepositoryFailure } from './repository-failure';

/** Begins the comment in which Vostrel itself writes what its review has found. */
const MARKER = '<!-- vostrel-post-code-findings:v1 -->';

export function checkFindings(body: string): void {
  if (body.startsWith(MARKER)) return;
  throw new RepositoryFailure('INVALID_ARGUMENT', 'A system findings comment is required.');
}

/** Fails for every comment that is not Vostrel's own. */
export function checkEarlierFindings(body: string | undefined): void {
  if (body?.startsWith(MARKER)) return;
  throw new RepositoryFailure('ACCESS_DENIED', 'The existing findings comment is unavailable.');
}
