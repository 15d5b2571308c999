import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import type { GitHubIntegrationStatus } from '../../features/project-source/contract/github';

/** The git hosts that can store the code of a new project. */
export interface CodeBackupOptions {
  /** The git host that the account uses for new projects by default. */
  usual: SourceStorageProvider;
  /** The login on GitHub. */
  account?: string;
  /** Why the project can't be stored on GitHub, or null if it can. */
  obstacle: string | null;
}

const CONNECT = 'Connect GitHub in Settings > Code Backup first.';

/**
 * Determines where the code of a new project can be stored. GitHub is only offered if its connection allows creating a
 * repository.
 */
export function getCodeBackupOptions(status: GitHubIntegrationStatus): CodeBackupOptions {
  const { projectCreation, selected, sourceProvider } = status;
  const { connected = false, login } = selected ? status[selected] : {};
  const isReady = projectCreation.state === 'ready' && connected;
  const reason = 'message' in projectCreation ? projectCreation.message : CONNECT;
  return { usual: sourceProvider, account: login, obstacle: isReady ? null : reason };
}
