/*
 * Turns an error from a failed sync into the response that the window shows. Errors with a listed
 * code keep their message, then rejections by git hooks are recognized, and then git's text is
 * matched against known patterns. Whatever is left gets a general message that allows a retry.
 */
import { createIpcFailure, type IpcFailure, toIpcFailure } from '../../../../shared/ipc-failure';
import {
  getGitHookRejectionMessage,
  HAS_NEWER_COMMITS,
  IS_PROTECTED,
  IS_UNREACHABLE,
} from '../publishing/push-failure';

/** The codes of errors whose messages can be shown to the user unchanged. */
const SAFE_REPOSITORY_SYNC_CODES = [
  'BRANCH_REWRITTEN',
  'COMMIT_REFUSED',
  'DETACHED_HEAD',
  'GIT_OPERATION_IN_PROGRESS',
  'GITHUB_AUTH_REQUIRED',
  'GITHUB_CLI_UNAVAILABLE',
  'GITHUB_IDENTITY_UNAVAILABLE',
  'GITHUB_MERGE_REFUSED',
  'GITHUB_REMOTE_LINK_FAILED',
  'GITHUB_PROJECT_LINK_FAILED',
  'GITHUB_REPOSITORY_ACCOUNT_CHANGED',
  'GITHUB_REPOSITORY_CREATE_FAILED',
  'GITHUB_REPOSITORY_CREATE_UNCONFIRMED',
  'GITHUB_REPOSITORY_NAME_TAKEN',
  'GITHUB_SOURCE_CHANGED',
  'OPEN_WORK_IN_THE_WAY',
  'OWN_COMMITS',
  'OWN_FILES',
  'PROJECT_ACCESS_CHANGED',
  'PROJECT_NOT_REPOSITORY_ROOT',
  'REPOSITORY_UNAVAILABLE',
  'TAKEN_BACK',
  'UNCOMMITTED_FILES',
];

/** Git's errors with their codes and messages for the user. The first match counts. */
const KNOWN_FAILURES: [pattern: RegExp, answer: Omit<IpcFailure, 'success'>][] = [
  [
    /connect (?:the )?Vostrel GitHub App|GitHub authorization|authentication failed|permission denied|permission to .*denied to|write access|repository not found|could not read username|terminal prompts disabled|requested URL returned error:\s*403|HTTP (?:\w+ )?403|403 Forbidden/i,
    {
      code: 'GITHUB_AUTH_REQUIRED',
      error:
        'GitHub access is required to back up this project. Connect the Vostrel GitHub App or update its repository access.',
    },
  ],
  [
    HAS_NEWER_COMMITS,
    {
      code: 'GITHUB_PUSH_REJECTED',
      error:
        'GitHub has newer commits. Update this branch before backing it up. Your local commit is safe.',
    },
  ],
  [
    IS_PROTECTED,
    {
      code: 'GITHUB_PUSH_PROTECTED',
      error:
        'GitHub branch rules rejected the backup. Use the repository’s required pull request flow.',
    },
  ],
  [
    IS_UNREACHABLE,
    {
      code: 'GITHUB_PUSH_NETWORK_FAILED',
      error: 'GitHub could not be reached. Check your connection and try backing up again.',
      retryable: true,
    },
  ],
];

/**
 * Also replaces the text of unrecognized errors, so that raw git output doesn't end up in the
 * window.
 */
const OTHER = {
  code: 'GITHUB_SYNC_FAILED',
  error: 'Could not back up this project to GitHub. Your local files and commits are safe.',
  retryable: true,
};

/** Returns the error response to the window for a failed sync. */
export function repositorySyncIpcError(error: unknown): IpcFailure {
  const failure = toIpcFailure(error, 'Could not back up this project to GitHub.');
  // For example, `UnmergedCommitsError` has the code `GITHUB_MERGE_REFUSED` and is returned here
  // with its own message. A failure without a code is looked up as an empty string, which isn't in
  // the list.
  if (SAFE_REPOSITORY_SYNC_CODES.includes(failure.code ?? '')) return failure;
  // Comes before the patterns, because a hook can print anything, including words such as
  // "permission denied" that would otherwise be taken for missing GitHub access.
  const refusal = getGitHookRejectionMessage(error);
  if (refusal) return createIpcFailure(refusal, 'PUSH_REFUSED');
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(failure.error));
  // Takes nothing from `failure`, whose text served only for matching. For example, "repository
  // not found" leads to `GITHUB_AUTH_REQUIRED` without `retryable`, because trying again doesn't
  // help until access is granted.
  return { success: false, ...(known?.[1] ?? OTHER) };
}
