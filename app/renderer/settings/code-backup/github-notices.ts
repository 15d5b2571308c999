import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';

/**
 * The button with which a notice offers to solve the problem. "accounts" stands for two buttons: one to change the
 * account of the GitHub CLI, and one to check again.
 */
export type NoticeRemedy = 'authorize' | 'reconnect' | 'refresh' | 'accounts';

export interface GitHubNotice {
  tone: 'info' | 'warning';
  title: string;
  description: string;
  remedy?: NoticeRemedy;
}

const GIT_IDENTITY_REQUIRED = 'Configure Git user.name and user.email, then refresh Code Backup.';
const REFRESH_REQUIRED = 'Refresh your GitHub connections before creating a GitHub-backed project.';

/** Returns notices about problems with the user's GitHub connections, in the order in which they are shown. */
export function getGitHubNotices({
  app,
  cli,
  projectCreation,
}: GitHubIntegrationStatus): GitHubNotice[] {
  const notices: GitHubNotice[] = [];
  const isAppMissing = app.configured && !app.connected && !app.error;
  if (cli.connected && isAppMissing) {
    notices.push({
      tone: 'info',
      title: 'GitHub App is not connected',
      description:
        'Your CLI account is connected. Authorize the GitHub App to set up publishing access.',
      remedy: 'authorize',
    });
  }
  if (projectCreation.state === 'git_identity_required') {
    notices.push({
      tone: 'warning',
      title: 'Git identity is required for new repositories',
      description: projectCreation.message || GIT_IDENTITY_REQUIRED,
    });
  }
  // Skips the GitHub App's own error, because another notice already shows it, with a button that solves the problem.
  if (projectCreation.state === 'credential_required' && projectCreation.message !== app.error) {
    notices.push({
      tone: 'warning',
      title: 'GitHub setup needs attention',
      description: projectCreation.message || REFRESH_REQUIRED,
    });
  }
  if (app.connected && cli.blockedReason) {
    notices.push({
      tone: 'warning',
      title: cli.blockedReason.includes(' is signed in as @')
        ? 'GitHub accounts must match'
        : 'GitHub CLI needs attention',
      description: cli.blockedReason,
      remedy: 'accounts',
    });
  }
  if (app.error) {
    const canReconnect = app.configured && { remedy: 'reconnect' as const };
    notices.push({
      tone: 'warning',
      title: app.migrationRequired ? 'Reconnect GitHub' : 'GitHub App needs attention',
      description: app.error,
      ...(app.recovery === 'retry' ? { remedy: 'refresh' } : canReconnect),
    });
  }
  return notices;
}
