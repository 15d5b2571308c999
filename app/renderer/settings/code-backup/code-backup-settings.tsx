/*
 * Shows the places where code can be backed up: the built-in Vostrel Git and the user's GitHub
 * accounts. A single `useGitHubConnection` result feeds the badge, the account list and the
 * dialogs, so they agree on the status. The component itself only remembers which dialog the user
 * opened; the device approval dialog follows the connection attempt instead.
 */
import { useState } from 'react';
import appIcon from '../../../../build/icon.svg';
import { Badge, ErrorBanner, Skeleton } from '../../kit';
import { isServiceOnThisComputer } from '../../services/session/window-settings';
import { SectionHeader, SettingRow, SettingsBlock } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import { GitHubAccounts } from './github-accounts';
import { DeviceApprovalDialog, DisconnectGitHubDialog, GitHubCliDialog } from './github-dialogs';
import { useGitHubConnection } from './use-github-connection';
import './code-backup-settings.css';

const VOSTREL_GIT_DESCRIPTION =
  'Private source storage managed by Vostrel. No GitHub account required. A project that already has a Git history is backed up here only after you publish it or create a pull request.';

/** Lets the user connect the services to which their code can be backed up. */
export function CodeBackupSettings({ active }: SettingsSectionProps) {
  const github = useGitHubConnection(active);
  const { isOffered, status, error } = github;
  // One value for both dialogs, so they can't be open at the same time.
  const [dialog, setDialog] = useState<'cli' | 'disconnect' | null>(null);
  const close = () => setDialog(null);
  // Being signed in isn't enough: a CLI with a blocked reason keeps its dialog open.
  const isCliReady = status?.cli.connected && !status.cli.blockedReason;
  const isCliDialogDone = dialog === 'cli' && isCliReady;
  // Sets the state while rendering, so React renders again at once with the dialog closed. The
  // condition is false in that second pass, which prevents a loop. Because the choice is forgotten
  // when the section becomes inactive, an old dialog doesn't reappear when the user returns.
  if (dialog && (!active || isCliDialogDone)) close();
  // Without the check of `isOffered`, the placeholder would stay forever where no status is ever
  // loaded. An error ends the waiting too, and the badge then reads “Unavailable” unless a status
  // is known.
  const isPending = isOffered && !status && !error;
  return (
    <>
      <SectionHeader
        title="Code Backup"
        description="Set up where Vostrel can back up your code. You choose Vostrel Git or GitHub for each new project."
      />
      {!isOffered && (
        <ErrorBanner
          tone="info"
          title="Code backup connections are available in the Vostrel desktop app."
        />
      )}
      {error && <ErrorBanner title={error} action={{ label: 'Retry', onClick: github.refresh }} />}
      <SettingsBlock
        title={
          <>
            Vostrel Git
            <Badge>Default</Badge>
          </>
        }
      >
        <SettingRow
          mark={
            <span className="service-tile">
              <img src={appIcon} alt="" width={32} height={32} />
            </span>
          }
          title="Private Vostrel repository"
          description={
            isServiceOnThisComputer
              ? `Stored on this computer. ${VOSTREL_GIT_DESCRIPTION}`
              : VOSTREL_GIT_DESCRIPTION
          }
        >
          {isPending ? (
            <Skeleton style={{ width: 56, height: 20 }} />
          ) : (
            <Badge>{status?.managedSourceAvailable ? 'Included' : 'Unavailable'}</Badge>
          )}
        </SettingRow>
      </SettingsBlock>
      <GitHubAccounts
        github={github}
        onConnectCli={() => setDialog('cli')}
        onDisconnect={() => setDialog('disconnect')}
      />
      <DeviceApprovalDialog approval={github.approval} onCancel={github.cancel} />
      <GitHubCliDialog open={dialog === 'cli'} github={github} onClose={close} />
      <DisconnectGitHubDialog open={dialog === 'disconnect'} github={github} onClose={close} />
    </>
  );
}
