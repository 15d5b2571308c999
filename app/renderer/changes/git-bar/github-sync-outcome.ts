/*
 * Turns the answer to a GitHub sync into the notice above the composer. A success becomes a
 * sentence with the branch and whatever was left out. A failure keeps its error text and gets at
 * most one button, which remedyFor picks from the actions that the caller supplies. The functions
 * keep no state, so the same answer and remedies give the same notice.
 */
import type {
  GitHubSyncAnswer,
  GitHubSyncRequest,
} from '../../../features/project-source/contract/github';
import type { GitNotice } from './git-notice';

export type SyncRequestOptions = Pick<
  GitHubSyncRequest,
  'repositoryName' | 'mergeNewer' | 'ownFiles' | 'includesUncommittedFiles' | 'sendsOwnCommits'
>;

/** The title and model of the chat, which are used to generate the commit message. */
export type CommitMessageContext = Pick<GitHubSyncRequest, 'conversationTitle' | 'modelSelection'>;

export const SYNC_FAILED = 'Could not sync this project to GitHub.';

/** The actions that the window offers after a failed sync. */
export interface SyncRemedies {
  /**
   * Plain “Retry” passes no wish. The other remedies pass the one option that the user agrees to
   * by clicking.
   */
  retry(wish?: SyncRequestOptions): void;
  syncWithoutRemovedCommits?(): void;
  askAgent?(prompt: string): void;
  manageRepositories?(): void;
  openSettings?(): void;
}

const mergePrompt = (branch: string) =>
  `GitHub has newer commits. Merge ${branch} (already fetched) into this branch, resolve the conflicts, and commit the merge.`;

const ACCOUNT_FAULTS = [
  'GITHUB_AUTH_REQUIRED',
  'GITHUB_CLI_UNAVAILABLE',
  'GITHUB_IDENTITY_UNAVAILABLE',
];

type Failure = Extract<GitHubSyncAnswer, { success: false }>;

/**
 * The first match wins, so specific remedies come before the general “Retry”. If the caller leaves
 * out an optional action, its case is skipped: TAKEN_BACK without syncWithoutRemovedCommits still
 * offers “Retry” if the failure is retryable.
 */
function remedyFor(
  { code = '', retryable, otherName, unmerged }: Failure,
  { retry, syncWithoutRemovedCommits, askAgent, manageRepositories, openSettings }: SyncRemedies,
): GitNotice['action'] {
  if (otherName) {
    return { label: `Create “${otherName}”`, onClick: () => retry({ repositoryName: otherName }) };
  }
  if (code === 'GITHUB_PUSH_REJECTED') {
    return { label: 'Merge and sync', onClick: () => retry({ mergeNewer: true }) };
  }
  if (code === 'OWN_COMMITS') {
    return { label: 'Push anyway', onClick: () => retry({ sendsOwnCommits: true }) };
  }
  if (code === 'TAKEN_BACK' && syncWithoutRemovedCommits) {
    return { label: 'Continue without these commits', onClick: syncWithoutRemovedCommits };
  }
  if (unmerged && askAgent) {
    return { label: 'Ask agent to merge', onClick: () => askAgent(mergePrompt(unmerged)) };
  }
  if (code === 'REPOSITORY_UNAVAILABLE' && manageRepositories) {
    return { label: 'Manage repository access', onClick: manageRepositories };
  }
  if (ACCOUNT_FAULTS.includes(code) && openSettings) {
    return { label: 'Open Code Backup', onClick: openSettings };
  }
  return retryable ? { label: 'Retry', onClick: () => retry() } : undefined;
}

/** Creates the message that is shown above the composer after a sync. */
export function createGitHubSyncNotice(
  response: GitHubSyncAnswer,
  remedies: SyncRemedies,
): GitNotice {
  if (!response.success) {
    return {
      message: response.error || SYNC_FAILED,
      tone: 'error',
      action: remedyFor(response, remedies),
    };
  }
  const { branch, leftBehind = [], notice = '' } = response;
  const isIncomplete = leftBehind.length > 0;
  const onBranch = branch ? ` on ${branch}` : '';
  // For the branch “work” and leftBehind ['a', 'b'], the message is “Synced to GitHub on work,
  // without uncommitted changes in a, b.” The final trim removes the space that an empty notice
  // leaves.
  const exception = isIncomplete ? `, without uncommitted changes in ${leftBehind.join(', ')}` : '';
  return {
    message: `Synced to GitHub${onBranch}${exception}. ${notice}`.trim(),
    tone: isIncomplete || notice ? 'warning' : 'info',
  };
}
