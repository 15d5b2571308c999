import {
  RepositoryFailure,
  type RepositoryFailureCode,
} from 'vostrel-sidecar-runtime/repository/repository-failure';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { GhError } from '../../custody/github/github-commands';
import { explainMissingRepository, explainTemporaryFailure } from '../../publishing/push-failure';

// Matches the errors that `gh` and git report if the user isn't signed in, including the request for a token that `gh`
// prints if CI is set.
const NEEDS_SIGN_IN =
  /gh auth login|GH_TOKEN environment|could not read (?:Username|Password)|Authentication failed/;
const SIGN_IN =
  'GitHub PR actions require the authenticated gh CLI. Run gh auth login, then try again.';

/** Matches GitHub's error if the user's organization requires an additional sign-in. */
const NEEDS_ORGANIZATION = /SAML enforcement[\s\S]*web browser:\s*(https:\S+)/;

const SESSION_ERRORS: Partial<Record<RepositoryFailureCode, string>> = {
  SERVICE_UNAVAILABLE:
    'GitHub could not be reached. Check your connection, or try again in a few minutes.',
  RATE_LIMITED: 'GitHub is limiting your requests. Try again in a few minutes.',
  OUTCOME_UNKNOWN:
    'GitHub’s response was lost, so this action may have succeeded. Check on GitHub before you try again.',
};

/**
 * Replaces the message of a failed repository session with one for the user. Keeps the error's code, because callers
 * check it.
 */
export function toReadableSessionError(error: unknown): unknown {
  const text = error instanceof RepositoryFailure && SESSION_ERRORS[error.code];
  return text ? new RepositoryFailure(error.code, text, error.detail) : error;
}

/** Converts errors from `gh`, or from git commands that contact GitHub, into errors that tell the user what to do. */
export function toReadableGitHubError(error: unknown): unknown {
  const message = getErrorMessage(error);
  const isMissing = error instanceof GhError && error.isMissing;
  if (isMissing || NEEDS_SIGN_IN.test(message)) return new Error(SIGN_IN);
  const page = NEEDS_ORGANIZATION.exec(message)?.[1];
  if (page) {
    return new Error(`This organization requires single sign-on. Open ${page}, then try again.`);
  }
  const explanation = explainTemporaryFailure(message) ?? explainMissingRepository(message);
  return explanation ? new Error(explanation) : error;
}
