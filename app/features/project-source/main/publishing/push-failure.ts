import { getErrorMessage } from '../../../../../base/common/message-of';
import { PublishPreparationError } from './github-publish-state';
import { GitBranchSyncError } from './push';

/** Matches git's errors if the remote has newer commits. */
export const HAS_NEWER_COMMITS =
  /non-fast-forward|fetch first|cannot lock ref .* is at|reference already exists|failed to push some refs[\s\S]*behind/i;
export const IS_PROTECTED = /GH006|GH013|protected branch|repository rule violations/i;
export const IS_UNREACHABLE =
  /timed out|timeout|could not resolve|unable to access|could not connect|connection.*(?:reset|refused)/i;

/**
 * Matches the errors of git and `gh` for a lost connection. Also matches the error for a missing Vostrel Git
 * credential, because it occurs when the agent runtime has lost its connection to the cloud service.
 */
const IS_CUT_OFF =
  /no credential for this repository: AUTHENTICATION_REQUIRED|error connecting to api|(?:Get|Post) "https:\/\/api\.|(?:unable to access|RPC failed|ssh:)[\s\S]*(?:not resolve|(?:not|n't|to) connect|timed out|connection (?:refused|reset)|recv (?:error|failure)|send failure|empty reply|SYSCALL|unexpected eof)/i;

/** Temporary failures with their messages for the user. The first match counts. */
const TEMPORARY_FAILURES: [pattern: RegExp, text: string][] = [
  [IS_CUT_OFF, 'The remote could not be reached. Check your connection, then try again.'],
  [
    /(?:API|secondary) rate limit|returned error: 429|^HTTP 429|\(HTTP 429\)$/,
    'The remote is limiting your requests. Try again in a few minutes.',
  ],
  [
    /returned error: 5\d\d|^HTTP 5\d\d|\(HTTP 5\d\d\)$/,
    'The remote has a temporary problem. Try again in a few minutes.',
  ],
];

/** Returns the message for a remote that is temporarily unavailable, or null for any other error. */
export const explainTemporaryFailure = (output: string): string | null =>
  TEMPORARY_FAILURES.find(([pattern]) => pattern.test(output))?.[1] ?? null;

/** Matches git's last error after a hook has refused the push. The hook's own output comes before it. */
const IS_REFUSED_BY_HOOK =
  /^(?![\s\S]*(?: ! \[|fatal:|RPC failed|remote:))([\s\S]*)error: failed to push some refs/;

/** Matches the error for missing credentials, for which git would ask in a terminal. */
const NEEDS_SIGN_IN = /(?:could not read (?:Username|Password)|Authentication failed) for '(.+)'/;

/**
 * Matches git's error for a redirect. When git uses credentials of the GitHub App, it doesn't follow redirects, because
 * these credentials are valid for only one address.
 */
const HAS_MOVED = /unable to access '(.+?)\/?': The requested URL returned error: 30[1278]/;

const IS_GONE = /repository '(.+)' not found|Repository with the name '(.+)'/;

/**
 * Returns the message for a repository that has moved or wasn't found, or null for any other error. Hosts don't reveal
 * whether a repository is missing or the user has no access.
 */
export function explainMissingRepository(output: string): string | null {
  const formerAddress = HAS_MOVED.exec(output)?.[1];
  if (formerAddress) {
    return `${formerAddress} has moved. Run git remote set-url origin NEW-ADDRESS, then try again.`;
  }
  const [, address, name] = IS_GONE.exec(output) ?? [];
  const missingRepository = address ?? name;
  if (!missingRepository) return null;
  return `The repository ${missingRepository} was not found, or you have no access to it. If it has moved, run git remote set-url origin NEW-ADDRESS.`;
}

/** Matches the lines in which GitHub lists the rules that a push has broken. */
const BROKEN_RULE = /^remote: (?:error: |- )(?!GH0)(.+?)\s*$/gm;

const MAY_NOT_PUSH = /Permission to (\S+?)(?:\.git)? denied to (\S+?)\.?\s/;

/** GitHub's errors for an archived repository, and for a user or GitHub App with read access only. */
const IS_READ_ONLY: [pattern: RegExp, text: string][] = [
  [
    /archived so it is read-only/,
    'This repository is archived, so nobody can push to it. Its owner can unarchive it on GitHub.',
  ],
  [
    /Write access to repository not granted/,
    'You can read this repository, but not push to it. Ask its owner for write access. If you use the GitHub App, it needs write access, too.',
  ],
];

/**
 * Matches the error for a branch whose upstream has another name. Git refuses to push, because it can't know which of
 * the two names is meant.
 */
const HAS_OTHER_UPSTREAM = /does not match\s+the name of your current branch[\s\S]*?HEAD:(\S+)/;

/** Matches the error for a new branch such as “a/b” if the remote has a branch “a”, and captures that name. */
export const IS_NAMED_LIKE_A_FOLDER = /'refs\/heads\/([^']+)' exists; cannot create/;

const MAX_HOOK_LINES = 20;

/** Returns a hook's last lines of output, which are stored in the error's innermost `cause`. */
function getHookOutput(error: unknown): string {
  let cause = error;
  while (cause instanceof Error) cause = cause.cause;
  if (typeof cause !== 'string') return '';
  return cause.trim().split('\n').slice(-MAX_HOOK_LINES).join('\n');
}

export const PUSH_REFUSED = 'A Git hook of this project rejected the push.';

/**
 * Returns the message for a push that a hook has refused, or null for any other error. Call this before other checks,
 * because a hook's output can contain any text.
 */
export function getGitHookRejectionMessage(error: unknown): string | null {
  const refusal = IS_REFUSED_BY_HOOK.exec(getErrorMessage(error));
  if (!refusal) return null;
  const output = [getHookOutput(error), refusal[1]?.trim()].filter(Boolean).join('\n');
  return `${PUSH_REFUSED} ${output || 'Run git push in a terminal to see why.'}`;
}

/** Returns a function that turns the error of pushing a chat's branch into one that tells the user what to do. */
export const createBranchPushErrorHandler = (branch: string) => (error: unknown) => {
  const refusal = getGitHookRejectionMessage(error);
  if (refusal) throw new Error(refusal);
  const output = getErrorMessage(error);
  const explanation = explainTemporaryFailure(output) ?? explainMissingRepository(output);
  if (explanation) throw new Error(explanation);
  const address = NEEDS_SIGN_IN.exec(output)?.[1];
  if (address) {
    throw new Error(
      `Git has no saved credentials for ${address}. Set up a Git credential helper, then run git push once in a terminal.`,
    );
  }
  const [, repository, user] = MAY_NOT_PUSH.exec(output) ?? [];
  if (repository) {
    throw new Error(
      `${user} has no permission to push to ${repository}. Ask its owner for write access, or change origin to your own fork.`,
    );
  }
  const readOnlyMessage = IS_READ_ONLY.find(([pattern]) => pattern.test(output))?.[1];
  if (readOnlyMessage) throw new Error(readOnlyMessage);
  if (IS_PROTECTED.test(output)) {
    const brokenRules = [...output.matchAll(BROKEN_RULE)].map(([, rule]) => rule);
    throw new Error(['The repository’s rules rejected this push.', ...brokenRules].join(' '));
  }
  const upstreamBranch = HAS_OTHER_UPSTREAM.exec(output)?.[1];
  if (upstreamBranch) {
    throw new Error(
      `${branch} tracks a remote branch with another name, ${upstreamBranch}. Ask the agent to push to ${upstreamBranch}, or to a new remote branch ${branch}.`,
    );
  }
  const existingBranch = IS_NAMED_LIKE_A_FOLDER.exec(output)?.[1];
  if (existingBranch) {
    throw new Error(
      `The remote can’t have a branch named ${branch}, because it has a branch named ${existingBranch}. Rename or delete that branch, then try again.`,
    );
  }
  if (!HAS_NEWER_COMMITS.test(output)) throw error;
  throw new Error(
    `The remote has newer commits on ${branch}. Ask the agent to pull them, then try again.`,
  );
};

/** Git's errors with their codes and messages for the user. The first match counts. */
const KNOWN_ERRORS: [pattern: RegExp, code: string, text: string][] = [
  [
    HAS_NEWER_COMMITS,
    'GITHUB_PUSH_REJECTED',
    'GitHub has newer commits. Update your branch before publishing. Your changes are saved locally.',
  ],
  [
    IS_PROTECTED,
    'GITHUB_PUSH_PROTECTED',
    'GitHub branch rules rejected the upload. Follow the repository’s pull request requirements before publishing.',
  ],
  [
    /authentication failed|permission denied|denied to|write access.*not granted|could not read Username|repository not found/i,
    'GITHUB_PUSH_AUTH_FAILED',
    'Git could not access this GitHub repository. Check the account used by Git push and its repository write access. Your changes are saved locally.',
  ],
  [
    IS_UNREACHABLE,
    'GITHUB_PUSH_NETWORK_FAILED',
    'Git could not complete the upload because of a connection error. Check your connection and click Publish again.',
  ],
];

/** Turns the error of a push into one that tells the user what to do. */
export function publishSyncError(
  error: unknown,
  host: 'GitHub' | 'Vostrel Git' = 'GitHub',
): PublishPreparationError {
  if (error instanceof PublishPreparationError) return error;
  const createError = (code: string, text: string) =>
    new PublishPreparationError(code, text.replace(/\bGitHub\b/g, host));
  if (error instanceof GitBranchSyncError && error.phase === 'verify') {
    return createError(
      'GITHUB_PUSH_VERIFICATION_FAILED',
      'Changes were uploaded to GitHub, but local upload verification failed. Click Publish to retry verification.',
    );
  }
  const message = getErrorMessage(error);
  const knownError = KNOWN_ERRORS.find(([pattern]) => pattern.test(message));
  if (!knownError) {
    return createError(
      'GITHUB_PUSH_FAILED',
      'Git could not synchronize this branch with GitHub. Your changes are saved locally. Check Git push from this workspace for details.',
    );
  }
  const [, code, text] = knownError;
  return createError(code, text);
}
