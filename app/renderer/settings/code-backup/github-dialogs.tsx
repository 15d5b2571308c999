/*
 * Holds the three dialogs of the GitHub connection: entering the approval code, setting up the
 * CLI, and confirming that the App is disconnected. The first two share a frame with a header and
 * a close button; the last uses the kit's confirmation dialog. None of them keeps state of its
 * own: whether they are open comes from the parent, and progress comes from the `github` object or
 * the approval. Closing the approval dialog cancels, whereas closing the CLI dialog leaves running
 * operations alone.
 */
import { X } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { GITHUB_CLI_WEBSITE } from '../../../../base/common/github-addresses';
import type {
  GitHubDeviceApproval,
  GitHubIntegrationStatus,
} from '../../../features/project-source/contract/github';
import { BusyRing } from '../../identity/busy-ring';
import { AppModal, Button, ConfirmDialog, IconButton } from '../../kit';
import { openInBrowser } from '../../services/platform/main-process';
import { windowSettings } from '../../services/session/window-settings';
import type { GitHubConnection } from './use-github-connection';

/**
 * The close button and the modal's own way of closing share `onClose`, so a caller handles both in
 * one place.
 */
function GitHubDialog({
  open,
  size,
  title,
  description,
  onClose,
  children,
}: {
  open: boolean;
  size?: 'lg';
  title: string;
  description: string;
  onClose(): void;
  children: ReactNode;
}) {
  // Links the heading to the modal as its accessible name. A generated id keeps several dialogs on
  // one page from clashing.
  const id = useId();
  return (
    <AppModal open={open} size={size} labelledBy={id} onClose={onClose}>
      <header className="modal-header">
        <h2 id={id}>{title}</h2>
        <p>{description}</p>
      </header>
      <IconButton className="modal-close" icon={X} title="Close" onClick={onClose} />
      {children}
    </AppModal>
  );
}

/** Shows the code that the user must enter on GitHub's page. */
export function DeviceApprovalDialog({
  approval,
  onCancel,
}: {
  /**
   * Doubles as the open state: null closes the dialog.
   */
  approval: GitHubDeviceApproval | null;
  onCancel(): void;
}) {
  // There is no button to confirm, because approval happens in the browser. The dialog goes away
  // when `approval` becomes null, which the connection hook sets on cancelling and at the end of
  // an operation.
  return (
    <GitHubDialog
      open={approval !== null}
      title="Approve GitHub connection"
      description="Enter this code on GitHub to connect your account. Vostrel will finish automatically after approval."
      onClose={onCancel}
    >
      <output className="approval-code" aria-label="GitHub approval code">
        {approval?.userCode}
      </output>
      <p className="approval-page">
        Approval page: <b>{approval?.verificationUrl}</b>
      </p>
      <footer className="modal-footer">
        <span className="approval-status" role="status">
          <BusyRing />
          Waiting for approval…
        </span>
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
      </footer>
    </GitHubDialog>
  );
}

/**
 * Combines two independent choices: whether `gh` must be installed first, and whether to switch
 * accounts or just sign in. Switching needs both a blocked reason and the App's login. For the
 * login "ada", the command ends in `--user ada`; without a login there is no account to name, so
 * the plain sign-in is shown.
 */
function CliSteps({
  status: { app, cli },
  onInstall,
}: {
  status: GitHubIntegrationStatus;
  onInstall(): void;
}) {
  const hostOption = `--hostname ${windowSettings.githubHost}`;
  return (
    <div className="cli-steps">
      {!cli.installed && (
        <>
          <p>First, install GitHub CLI.</p>
          <Button variant="outline" size="sm" onClick={onInstall}>
            Install GitHub CLI
          </Button>
        </>
      )}
      {cli.blockedReason && app.login ? (
        <>
          <p>Switch to the GitHub App account:</p>
          <pre>{`gh auth switch ${hostOption} --user ${app.login}`}</pre>
          <p>
            If that account is not saved, run <code>{`gh auth login ${hostOption} --web`}</code> and
            sign in as @{app.login}.
          </p>
          <p>
            If <code>GH_TOKEN</code> or <code>GITHUB_TOKEN</code> is set, update or unset it and
            restart Vostrel.
          </p>
        </>
      ) : (
        <p>
          {cli.installed ? 'Run' : 'Then run'} <code>gh auth login</code> in your terminal.
        </p>
      )}
    </div>
  );
}

/** Explains how to sign in with `gh`, or how to change its account. */
export function GitHubCliDialog({
  open,
  github,
  onClose,
}: {
  open: boolean;
  github: GitHubConnection;
  onClose(): void;
}) {
  const { status } = github;
  // If the browser can't be opened, closes this dialog and reports the failure through
  // `github.tell`, which makes it the connection's `error`.
  const install = () =>
    openInBrowser(GITHUB_CLI_WEBSITE).catch(() => {
      onClose();
      github.tell('Could not open the GitHub CLI website. Try again.');
    });
  // Without a status the steps are left out, but the user can still refresh or close.
  return (
    <GitHubDialog
      open={open}
      size="lg"
      title={status?.cli.blockedReason ? 'Change GitHub CLI account' : 'Connect GitHub CLI'}
      description="Vostrel detects the GitHub account authenticated in your terminal. After setup, refresh the connection here."
      onClose={onClose}
    >
      {status && <CliSteps status={status} onInstall={() => void install()} />}
      <footer className="modal-footer">
        <Button variant="outline" onClick={onClose}>
          Done
        </Button>
        <Button disabled={github.isBusy} onClick={github.refresh}>
          {github.isRefreshing ? 'Checking…' : 'Refresh connection'}
        </Button>
      </footer>
    </GitHubDialog>
  );
}

/** Asks for confirmation before disconnecting the GitHub App, and stays open until the App is disconnected. */
export function DisconnectGitHubDialog({
  open,
  github,
  onClose,
}: {
  open: boolean;
  github: GitHubConnection;
  onClose(): void;
}) {
  const { isCommitted } = github;
  const isRunning = github.operation === 'disconnect-app';
  // `disconnect()` returns undefined if the GitHub service isn't available, hence the `?.`.
  // Otherwise its promise resolves to true or false instead of rejecting, so the dialog closes
  // after a failure too, and the message is then in `github.error`.
  return (
    <ConfirmDialog
      open={open}
      title="Disconnect GitHub App?"
      description={
        isCommitted
          ? 'Vostrel is disconnecting your backend GitHub connection. This step cannot be cancelled.'
          : 'Disconnect your GitHub App account from Vostrel. Existing GitHub projects will not move to Vostrel Git. Repository workflows and publishing that use this connection will stop until you reconnect. Your personal GitHub CLI login and shared App installations are kept.'
      }
      confirmLabel={isRunning ? 'Disconnecting…' : 'Disconnect'}
      confirmDisabled={isRunning}
      cancelLabel={isRunning ? 'Cancel disconnection' : 'Cancel'}
      cancelDisabled={isCommitted}
      onConfirm={() => void github.disconnect()?.then(onClose)}
      onCancel={() => {
        // The same button has two roles. Before confirmation it just closes the dialog; during the
        // operation it also asks to cancel it. Once the disconnection is committed,
        // `cancelDisabled` blocks it.
        if (isRunning) github.cancel();
        onClose();
      }}
    />
  );
}
