/*
 * Turns errors from git, `gh` and GitHub requests into failures with a stable code and a message
 * for the user. The two classifiers test an error against patterns in a fixed order and return the
 * name of an entry in `FAILURES`. `createSharedCheckoutFailure` looks that name up and adds
 * details, which callers can build with `joinErrorDetails`. The order of the tests matters,
 * because one message can match several patterns.
 */
import { getErrorMessage } from '../../../../../base/common/message-of';
import { redactSecrets } from '../../../../../base/common/redact-secrets';
import type { CheckoutFailure } from '../../contract/checkouts';
import { ToolFailure } from './run-tool';

/**
 * Redeclares `code` and `error` as strings that are present in every failure built here.
 */
export interface SharedCheckoutFailure extends CheckoutFailure {
  code: string;
  error: string;
}

type Extras = Pick<CheckoutFailure, 'retryable' | 'canceled' | 'details'>;

/**
 * Leaves `details` out of the result if it is undefined or empty, so that a failure has this
 * property only when there is something to show.
 */
export const sharedCheckoutFailure = (
  code: string,
  error: string,
  { details, ...more }: Extras = {},
): SharedCheckoutFailure => ({ success: false, code, error, ...more, ...(details && { details }) });

export const createSetupCanceledFailure = (): SharedCheckoutFailure =>
  sharedCheckoutFailure('destination_canceled', 'Checkout setup was canceled.', { canceled: true });

/** Joins error messages, one per line, and removes credentials from them. */
export const joinErrorDetails = (...details: unknown[]): string =>
  details
    .map((piece) => (piece === undefined ? '' : redactSecrets(getErrorMessage(piece).trim())))
    .filter(Boolean)
    .join('\n');

/**
 * Three entries share this code, so a caller can't tell them apart by `code`. `noAccess` sets
 * `retryable` to false, while `unknown` and `unverified` leave it unset, because their cause isn't
 * established.
 */
const ACCESS = 'github_repository_inaccessible';

const FAILURES = {
  noCli: {
    code: 'github_cli_unavailable',
    error:
      'Vostrel needs GitHub CLI to download this project. Install GitHub CLI, sign in, and try again.',
  },
  noGit: {
    code: 'git_unavailable',
    error: 'Git is required to download this project. Install Git, restart Vostrel, and try again.',
  },
  signedOut: {
    code: 'github_auth_required',
    error:
      'You are not signed in to GitHub on this device. Sign in with an account that can access this project, then try again.',
  },
  limited: {
    code: 'github_rate_limited',
    error: 'GitHub is temporarily limiting requests. Wait a few minutes, then try again.',
    retryable: true,
  },
  noAccess: {
    code: ACCESS,
    error:
      'Vostrel could not access this project on GitHub. Ask the project owner to check your access.',
    retryable: false,
  },
  unknown: {
    code: ACCESS,
    error:
      'Vostrel could not access this project on GitHub. Ask the project owner to check your access.',
  },
  unverified: {
    code: ACCESS,
    error:
      'Vostrel could not verify this project on GitHub. Try again, or ask the project owner to check the GitHub connection.',
  },
  slowAccess: {
    code: 'github_timeout',
    error: 'GitHub is taking too long to respond. Check your internet connection and try again.',
    retryable: true,
  },
  slowClone: {
    code: 'github_timeout',
    error: 'The project download took too long. Check your internet connection and try again.',
    retryable: true,
  },
  noNetwork: {
    code: 'github_network_unavailable',
    error: 'Vostrel could not connect to GitHub. Check your internet connection and try again.',
    retryable: true,
  },
  lostNetwork: {
    code: 'github_network_unavailable',
    error:
      'The download was interrupted because GitHub could not be reached. Check your connection and try again.',
    retryable: true,
  },
  noPlace: {
    code: 'destination_unavailable',
    error: 'Vostrel could not create the project folder. Choose a writable location and try again.',
    retryable: true,
  },
  cloneFailed: {
    code: 'clone_failed',
    error:
      'Vostrel could not download the project. Check that the selected location is writable, then try again.',
    retryable: true,
  },
};

/**
 * Derived from the table, so a classifier can't return a name that has no entry.
 */
export type KnownFailure = keyof typeof FAILURES;

export function createSharedCheckoutFailure(
  name: KnownFailure,
  details?: string,
): SharedCheckoutFailure {
  // `more` holds `retryable` if the entry sets it. An entry without it yields a failure without
  // it, which differs from false.
  const { code, error, ...more } = FAILURES[name];
  return sharedCheckoutFailure(code, error, { ...more, details });
}

/**
 * Removes addresses and quoted names from an error message, so that they aren't mistaken for the reason: a repository
 * may be called "rate-limit".
 */
const withoutNames = (text: string) =>
  text.replace(/\bhttps?:\/\/\S+/gi, '').replace(/(?<!\w)(['"])[^'"\n]*\1/g, '');

/**
 * Requires the words before the number, so that a 404 elsewhere in the text doesn't count. With
 * the codes "403|404", it matches "HTTP 404", "HTTP/2 403" and "returned error: 403", but not
 * "HTTP 4031".
 */
const httpStatus = (codes: string) =>
  new RegExp(`(?:\\bHTTP(?:/[\\d.]+)?\\s+|returned error:\\s*)(?:${codes})\\b`, 'i');

const TIMEOUT = /timed out|timeout/i;
const SIGNED_OUT = /HTTP 401|authentication required|not logged in|not authenticated/i;
const LIMITED = [httpStatus('429'), /rate[ -]limit|too many requests/i];
const NO_ACCESS = [
  httpStatus('403|404'),
  /not found|could not resolve to a repository|SAML|\bSSO\b|single sign[ -]on/i,
  /(?:insufficient|missing|required|requires|lacks?)\b.*scope|scope.*(?:required|insufficient|missing)/i,
  /resource not accessible|permission denied|access denied/i,
];
const NO_NETWORK =
  /could not resolve host|failed to connect|network is unreachable|connection timed out|tls|ssl|connection reset|unable to access/i;
/**
 * The second pattern needs both a failed file operation and its reason on one line. "unable to
 * write file x: Permission denied" matches, but "Permission denied" alone doesn't, and is left to
 * `NO_ACCESS`.
 */
const NO_PLACE = [
  /could not create work tree dir|cannot create (?:directory|work tree)/i,
  /(?:could not|unable to) (?:.*\s)?(?:create|write|open)\b.*(?:permission denied|access denied|read-only file system)/i,
  /no space left on device|disk quota exceeded/i,
];

/**
 * The patterns must not have the flag `g`, because `test` would then remember its last position
 * and could miss a match in the next text.
 */
const matches = (text: string, patterns: readonly RegExp[]) =>
  patterns.some((pattern) => pattern.test(text));

/**
 * Tests the limits first, because GitHub also answers with status 403 when it limits requests.
 * "HTTP 403: API rate limit exceeded" matches both lists and must give `limited`, which can be
 * retried.
 */
const repositoryFailure = (words: string): KnownFailure | null => {
  if (matches(words, LIMITED)) return 'limited';
  return matches(words, NO_ACCESS) ? 'noAccess' : null;
};

const textOfError = (error: unknown) =>
  withoutNames(error instanceof ToolFailure ? error.errorOutput : getErrorMessage(error));
const isMissing = (error: unknown) => error instanceof ToolFailure && error.isMissing;
/**
 * Covers both a program that was stopped from outside, and one that ended by itself and reported a
 * timeout of its own.
 */
const isTimeout = (error: unknown, words: string) =>
  (error instanceof ToolFailure && error.isTimeout) || TIMEOUT.test(words);

/** Determines from an error why a repository on GitHub couldn't be accessed. */
export function classifyAccessError(error: unknown): KnownFailure {
  const words = textOfError(error);
  if (isMissing(error)) return 'noCli';
  if (isTimeout(error, words)) return 'slowAccess';
  if (SIGNED_OUT.test(words)) return 'signedOut';
  // The network comes last, because git begins many messages with "unable to access", whatever the
  // reason. If such a message ends with "returned error: 403", the result is `noAccess`, not
  // `noNetwork`.
  return repositoryFailure(words) ?? (NO_NETWORK.test(words) ? 'noNetwork' : 'unknown');
}

/** Determines from an error why a repository couldn't be cloned. */
export function classifyCloneError(error: unknown, program: 'git' | 'gh'): KnownFailure {
  const words = textOfError(error);
  if (isTimeout(error, words)) return 'slowClone';
  if (isMissing(error)) return program === 'git' ? 'noGit' : 'noCli';
  // Must come before the check of the repository access, since `NO_ACCESS` also contains
  // "permission denied". Otherwise a folder that isn't writable would be reported as missing
  // access on GitHub.
  if (matches(words, NO_PLACE)) return 'noPlace';
  if (SIGNED_OUT.test(words)) return 'signedOut';
  return repositoryFailure(words) ?? (NO_NETWORK.test(words) ? 'lostNetwork' : 'cloneFailed');
}
