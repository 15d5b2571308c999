import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';

/** What the user can do about it; "accounts" offers the other two together. */
export type NoticeRemedy = 'authorize' | 'reconnect' | 'refresh' | 'accounts';

export interface GitHubNotice {
  tone: 'info' | 'warning';
  title: string;
  description: string;
  remedy?: NoticeRemedy;
}

const GIT_IDENTITY = 'Configure Git user.name and user.email, then refresh Code Backup.';
const CONNECTIONS = 'Refresh your GitHub connections before creating a GitHub-backed project.';

/** What stands between the user and GitHub, in the order in which it is shown. */
export function githubNotices({
  app,
  cli,
  projectCreation,
}: GitHubIntegrationStatus): GitHubNotice[] {
  const notices: GitHubNotice[] = [];
  if (cli.connected && app.configured && !app.connected && !app.error) {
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
      description: projectCreation.message || GIT_IDENTITY,
    });
  }
  // The App's own failure says the same, with what to do.
  if (projectCreation.state === 'credential_required' && projectCreation.message !== app.error) {
    notices.push({
      tone: 'warning',
      title: 'GitHub setup needs attention',
      description: projectCreation.message || CONNECTIONS,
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
