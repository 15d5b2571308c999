import {
  RepositoryFailure,
  type RepositoryFailureCode,
} from 'vostrel-sidecar-runtime/repository/repository-failure';
import { messageOf } from '../../../../../../base/common/message-of';
import { GhError } from '../../custody/github/github-commands';
import { explainMissingRepository, explainTrouble } from '../../publishing/push-failure';

// Where the variable CI is set, `gh` asks for a token in place of a sign-in.
const NEEDS_SIGN_IN =
  /gh auth login|GH_TOKEN environment|could not read (?:Username|Password)|Authentication failed/;
const SIGN_IN =
  'GitHub PR actions require the authenticated gh CLI. Run gh auth login, then try again.';

/** An organization can ask more of its members than GitHub itself. */
const NEEDS_ORGANIZATION = /SAML enforcement[\s\S]*web browser:\s*(https:\S+)/;

const OF_SESSION: Partial<Record<RepositoryFailureCode, string>> = {
  SERVICE_UNAVAILABLE:
    'GitHub could not be asked. Check your connection, or try again in a few minutes.',
  RATE_LIMITED: 'GitHub takes no more requests from you for now. Try again in a few minutes.',
  OUTCOME_UNKNOWN:
    'GitHub’s answer was lost, so this may have been done. Look there before you try again.',
};

/** Why a repository session failed, in such words; callers also want to know the kind of failure. */
export function explainSessionFailure(error: unknown): unknown {
  const text = error instanceof RepositoryFailure && OF_SESSION[error.code];
  return text ? new RepositoryFailure(error.code, text, error.detail) : error;
}

/** Why `gh` or git failed at GitHub, in words that the user can act on. */
export function explainGitHubFailure(error: unknown): unknown {
  const words = messageOf(error);
  const isMissing = error instanceof GhError && error.isMissing;
  if (isMissing || NEEDS_SIGN_IN.test(words)) return new Error(SIGN_IN);
  const [, page] = NEEDS_ORGANIZATION.exec(words) ?? [];
  if (page) {
    return new Error(
      `This organization asks for a sign-in of its own. Open ${page}, then try again.`,
    );
  }
  const known = explainTrouble(words) ?? explainMissingRepository(words);
  return known ? new Error(known) : error;
}
