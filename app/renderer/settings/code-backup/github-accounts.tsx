/*
 * Renders the block in which the user connects, refreshes and disconnects GitHub accounts. State
 * and operations come in through the `github` object, while the two callbacks let the parent open
 * dialogs for the CLI and for disconnecting. Until a first status or an error arrives,
 * placeholders stand in for the rows. After that, notices come first, then one row for the App and
 * one for the CLI, both reading the same status, so an operation that changes it updates both.
 */
import { RefreshCw, SquareTerminal, Unplug } from 'lucide-react';
import { Badge, Button, GitHubLogo, Icon, IconButton, Skeleton } from '../../kit';
import { SettingRow, SettingsBlock } from '../section-layout';
import { GitHubAccountBadge } from './github-account-badge';
import { GitHubNoticeBanners } from './github-notice-banners';
import type { GitHubConnection } from './use-github-connection';

interface GitHubAccountsProps {
  github: GitHubConnection;
  onConnectCli(): void;
  onDisconnect(): void;
}

/**
 * Spread into the row buttons so that they share one look.
 */
const outline = { variant: 'outline', size: 'sm' } as const;

/**
 * Chooses the buttons by the running operation and the connection. The order of the checks
 * matters: during "connect-app" the App is usually not connected yet, so testing the connection
 * first would show a disabled connect button and no way to cancel.
 */
function AppControls({ github, onDisconnect }: Omit<GitHubAccountsProps, 'onConnectCli'>) {
  const { isBusy, isCommitted, isOffered, operation, status } = github;
  if (operation === 'connect-app') {
    return (
      <Button {...outline} onClick={github.cancel}>
        Cancel authorization
      </Button>
    );
  }
  // Also covers a status that has not loaded. The button is then disabled, because
  // `status?.app.configured` is undefined.
  if (!status?.app.connected) {
    return (
      <Button
        {...outline}
        disabled={!isOffered || !status?.app.configured || isBusy}
        onClick={() => void github.connect()}
      >
        Connect GitHub
      </Button>
    );
  }
  // The App still counts as connected while it is being disconnected. Cancelling is possible until
  // `isCommitted` becomes true; from then on the button only reports progress.
  if (operation === 'disconnect-app') {
    return (
      <Button {...outline} disabled={isCommitted} onClick={github.cancel}>
        {isCommitted ? 'Disconnecting…' : 'Cancel disconnection'}
      </Button>
    );
  }
  // During "manage-app" these buttons stay in place but are disabled through `isBusy`. The
  // disconnect button starts nothing itself: it calls the parent, so that the user can be asked
  // first.
  return (
    <>
      <Button
        {...outline}
        disabled={!status.app.installUrl || isBusy}
        onClick={() => void github.manageRepositories()}
      >
        Manage repositories
      </Button>
      <IconButton
        icon={Unplug}
        size={16}
        title="Disconnect GitHub App"
        disabled={isBusy}
        onClick={onDisconnect}
      />
    </>
  );
}

/** The GitHub App, with the connected account and buttons to connect or disconnect it. */
function AppRow(props: Omit<GitHubAccountsProps, 'onConnectCli'>) {
  const app = props.github.status?.app;
  // Stays falsy while the status is unknown, so the hint doesn't appear too early. An App with an
  // error doesn't get the hint either, because a notice above the rows shows that error.
  const isNotConfigured = app && !app.configured && !app.error;
  return (
    <SettingRow
      mark={
        <span className="service-tile">
          <GitHubLogo size={16} />
        </span>
      }
      title="GitHub App"
      description="Authorize repository access and website publishing through the GitHub App."
      details={
        app?.connected ? (
          <GitHubAccountBadge {...app}>{app.repositoryAccess}</GitHubAccountBadge>
        ) : (
          isNotConfigured && (
            <p>
              GitHub App authorization is not configured on this backend. You can connect GitHub CLI
              below instead.
            </p>
          )
        )
      }
    >
      <AppControls {...props} />
    </SettingRow>
  );
}

/** GitHub CLI, with the account that is signed in on this computer. */
function CliRow({ github, onConnectCli }: Omit<GitHubAccountsProps, 'onDisconnect'>) {
  const cli = github.status?.cli;
  return (
    <SettingRow
      mark={
        <span className="service-tile">
          <Icon icon={SquareTerminal} size={16} />
        </span>
      }
      title="GitHub CLI"
      description="Use the GitHub account signed in on this computer for repository setup and backup."
      details={cli?.connected ? <GitHubAccountBadge {...cli} /> : cli?.error && <p>{cli.error}</p>}
    >
      {cli?.connected ? (
        <Badge>Connected</Badge>
      ) : (
        <Button {...outline} disabled={!github.isOffered || github.isBusy} onClick={onConnectCli}>
          Connect CLI
        </Button>
      )}
    </SettingRow>
  );
}

/** The accounts with which Vostrel accesses GitHub. */
export function GitHubAccounts(props: GitHubAccountsProps) {
  const { github, onConnectCli } = props;
  const { error, isBusy, isOffered, isRefreshing, status } = github;
  // The placeholders need all three conditions. If GitHub isn't offered, or loading failed, no
  // status may ever arrive, so the rows are shown without one.
  return (
    <SettingsBlock
      title="Connect GitHub"
      description="The Vostrel GitHub App is the primary account. If GitHub CLI is connected, it must use that same account."
      actions={
        <Button
          variant="ghost"
          size="xs"
          className="settings__refresh"
          disabled={!isOffered || isBusy}
          onClick={github.refresh}
        >
          <Icon icon={RefreshCw} size={14} className={isRefreshing ? 'is-spinning' : undefined} />
          {isRefreshing ? 'Checking…' : 'Refresh'}
        </Button>
      }
    >
      <GitHubNoticeBanners github={github} onOpenGitHubCliDialog={onConnectCli} />
      {isOffered && !status && !error ? (
        <div role="status" aria-label="Loading GitHub connections">
          {['app', 'cli'].map((row) => (
            <div key={row} className="setting">
              <Skeleton style={{ width: '60%', height: 14 }} />
            </div>
          ))}
        </div>
      ) : (
        <>
          <AppRow {...props} />
          <CliRow {...props} />
        </>
      )}
    </SettingsBlock>
  );
}
