import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import type {
  GitHubAppConnection,
  GitHubCliConnection,
  GitHubIntegrationStatus,
  GitHubMethod,
  GitHubProjectCreation,
  GitHubSourceStatus,
  GitHubTokenConnection,
} from '../../../contract/github';
import { GitHubConnectionError } from '../github-backend-request';
import {
  githubAccountRestriction,
  profile,
  projectCreationCredentialRestriction,
} from './account-checks';
import type { AppConnectionStatus } from './app-connection';
import type { GitHubConnectionRecord } from './connection-store';
import { usesGitHubApp } from './saved-connection';

/** All information about the account's connections to GitHub. */
export interface GitHubFacts extends GitHubSourceStatus {
  cli: GitHubCliConnection;
  /**
   * The status of the Vostrel GitHub App, as reported by the cloud service, or the error if the status couldn't be
   * read.
   */
  app: { status: AppConnectionStatus } | { error: unknown; wasConfigured: boolean };
  pat: GitHubTokenConnection;
  hasGitIdentity: boolean;
  record: Pick<GitHubConnectionRecord, 'selected' | 'managedConnection' | 'credential'>;
}

const CLI = 'GitHub CLI';
const TOKEN = 'Personal access token';
const RECONNECT = 'Reconnect the Vostrel GitHub App in Settings > Code Backup, then retry.';
const CONNECT = 'Connect the Vostrel GitHub App in Settings > Code Backup.';
const NOT_MIGRATED =
  'The saved GitHub connection could not be migrated. Reconnect to restore access. Your saved credentials are kept until authorization succeeds.';

/** Returns the address if it is GitHub's page for installing an App, and null otherwise. */
export function validateGitHubAppInstallUrl(url: unknown): string | null {
  const start = `https://${getGitHubAddresses(process.env).host}/apps/`;
  const isPage =
    typeof url === 'string' &&
    url.startsWith(start) &&
    /^[A-Za-z0-9_-]+\/installations\/new$/.test(url.slice(start.length));
  return isPage ? url : null;
}

/** Describes the connection through the GitHub App. If it doesn't work, says how the user can repair it. */
function describeApp({ app, record }: GitHubFacts): GitHubAppConnection {
  if ('error' in app) {
    const { error, wasConfigured } = app;
    const isLost =
      error instanceof GitHubConnectionError && error.code === 'GITHUB_CONNECTION_REQUIRED';
    return {
      configured: wasConfigured,
      connected: false,
      error: getErrorMessage(error) || 'Could not connect GitHub.',
      recovery: isLost ? 'reconnect' : 'retry',
    };
  }
  const { configured, connected, state, install_url, github_login, github_user_id } = app.status;
  const installUrl = validateGitHubAppInstallUrl(install_url);
  const installation = { configured, ...(installUrl && { installUrl }) };
  if (connected) {
    const avatar_url = `${getGitHubAddresses(process.env).avatarOrigin}/u/${github_user_id}`;
    return {
      ...installation,
      ...profile({ login: github_login, id: github_user_id, avatar_url }),
      repositoryAccess:
        'Backend-managed access to repositories approved for the Vostrel GitHub App.',
    };
  }
  const { credential, selected, managedConnection } = record;
  const wasConnected = state === 'reconnect_required' || credential || selected === 'app';
  if (!wasConnected) return { ...installation, connected: false };
  // Earlier versions stored the App's credential on this computer. The user has to connect again, so that the cloud
  // service stores the connection.
  const migrationRequired = Boolean(credential) || (selected === 'app' && !managedConnection);
  return {
    ...installation,
    connected: false,
    migrationRequired,
    recovery: 'reconnect',
    error: migrationRequired ? NOT_MIGRATED : RECONNECT,
  };
}

/** Returns whether projects can be created on GitHub. If not, the result says what the user has to set up first. */
function describeCreation(
  facts: GitHubFacts,
  app: GitHubAppConnection,
  credentialFault: string | null,
): GitHubProjectCreation {
  if (app.connected) return { state: 'ready' };
  if (credentialFault) return { state: 'credential_required', message: credentialFault };
  if (!facts.cli.connected) return { state: 'cli_required' };
  if (facts.hasGitIdentity) return { state: 'ready' };
  return {
    state: 'git_identity_required',
    message: 'Configure Git user.name and user.email, then refresh Code Backup.',
  };
}

const blocked = <Connection extends object>(connection: Connection, reason: string | null) =>
  reason ? { ...connection, blockedReason: reason } : connection;

/** Describes which connection to GitHub is in use, which ones are blocked, and what is missing to create a project. */
export function createGitHubIntegrationStatus(facts: GitHubFacts): GitHubIntegrationStatus {
  const { record, managedSourceAvailable, sourceProvider } = facts;
  const app = describeApp(facts);
  let { cli, pat } = facts;
  let creationObstacle: string | null = null;
  // While the GitHub App is connected, `gh` and the personal access token can only be used if they belong to the App's
  // GitHub account.
  if (app.connected) {
    cli = blocked(cli, githubAccountRestriction(app, cli, CLI));
    pat = blocked(pat, githubAccountRestriction(app, pat, TOKEN));
  } else if (usesGitHubApp(record)) {
    creationObstacle = app.error ?? CONNECT;
  } else if (record.selected === 'pat' && cli.connected) {
    creationObstacle = projectCreationCredentialRestriction(cli, pat, TOKEN);
  }

  let usedMethod: GitHubMethod | null = null;
  const selectedConnection = { cli, app, pat }[record.selected];
  const isSelectionUsable =
    selectedConnection.connected && !('blockedReason' in selectedConnection);
  if (app.connected) usedMethod = 'app';
  else if (isSelectionUsable) usedMethod = record.selected;
  return {
    cli,
    app,
    pat,
    managedSourceAvailable,
    sourceProvider,
    selected: usedMethod,
    projectCreation: describeCreation(facts, app, creationObstacle),
    ...(!app.connected && {
      publishing: {
        state: 'github_app_required',
        message: 'Authorize the GitHub App to publish this project.',
      },
    }),
  };
}
