import type { GitHubSyncAnswer } from '../../../features/project-source/contract/github';
import type { GitNotice } from './git-notice';

export const SYNC_FAILED = 'Could not sync this project to GitHub.';

/** What the user can do after a failed sync. Absent where the window has no way there. */
export interface SyncRemedies {
  retry(): void;
  manageRepositories?(): void;
  openSettings?(): void;
}

const ACCOUNT_FAULTS = [
  'GITHUB_AUTH_REQUIRED',
  'GITHUB_CLI_UNAVAILABLE',
  'GITHUB_IDENTITY_UNAVAILABLE',
];

type Failure = Extract<GitHubSyncAnswer, { success: false }>;

function remedyFor({ code = '', retryable }: Failure, remedies: SyncRemedies): GitNotice['action'] {
  const { retry, manageRepositories, openSettings } = remedies;
  if (code === 'REPOSITORY_UNAVAILABLE' && manageRepositories) {
    return { label: 'Manage repository access', onClick: manageRepositories };
  }
  if (ACCOUNT_FAULTS.includes(code) && openSettings) {
    return { label: 'Open Code Backup', onClick: openSettings };
  }
  return retryable ? { label: 'Retry', onClick: retry } : undefined;
}

/** What is said over the prompt when a sync has ended. */
export function githubSyncNotice(answer: GitHubSyncAnswer, remedies: SyncRemedies): GitNotice {
  if (answer.success) {
    const place = answer.branch ? ` on ${answer.branch}` : '';
    return { message: `Synced to GitHub${place}.`, tone: 'info' };
  }
  return {
    message: answer.error || SYNC_FAILED,
    tone: 'error',
    action: remedyFor(answer, remedies),
  };
}
