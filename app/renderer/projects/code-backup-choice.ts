import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import type { GitHubIntegrationStatus } from '../../features/project-source/contract/github';

/** Where a new project can be kept. */
export interface CodeBackupChoice {
  /** What the account has chosen for new projects. */
  usual: SourceStorageProvider;
  /** The login on GitHub. */
  account?: string;
  /** Why a project can have no repository on GitHub now. */
  obstacle: string | null;
}

const CONNECT = 'Connect GitHub in Settings > Code Backup first.';

/** Without an account that can make a repository, a project chosen for GitHub would be kept nowhere. */
export function codeBackupChoice(status: GitHubIntegrationStatus): CodeBackupChoice {
  const { projectCreation, selected, sourceProvider } = status;
  const { connected = false, login } = selected ? status[selected] : {};
  const isReady = projectCreation.state === 'ready' && connected;
  const reason = 'message' in projectCreation ? projectCreation.message : CONNECT;
  return { usual: sourceProvider, account: login, obstacle: isReady ? null : reason };
}
