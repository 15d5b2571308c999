/*
 * Connects the IPC channels for status, connect and disconnect to the Google Drive service. Each
 * handler runs inside `answer`, which turns errors into results. Connect and disconnect also pass
 * through `change`, which compares the connected accounts before and after, and refreshes the
 * agents' tools if they differ.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import {
  type GoogleDriveAnswer,
  type GoogleDriveStatus,
  googleDriveChannels,
} from '../../shared/channels/google-drive';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import { formatGoogleDriveConnectError, googleDriveConnectPhase } from './connect-phases';
import type { GoogleDriveService } from './google-drive-service';
import { GOOGLE_DRIVE_SCOPE } from './google-services';

type ConnectionService = Pick<
  GoogleDriveService,
  'configured' | 'status' | 'connect' | 'disconnect'
>;

/**
 * Sorted, so that the order of the connections doesn't matter: 'b' and 'a' give the same text as
 * 'a' and 'b'.
 */
const connectedIds = ({ connections }: GoogleDriveStatus): string =>
  connections
    .map(({ googleAccountId }) => googleAccountId)
    .filter(Boolean)
    .sort()
    .join('\n');

/**
 * Registers the IPC channels for the user's Google accounts. They return failures as results instead of throwing
 * errors.
 */
export function setupGoogleDriveIpc(
  channels: ChannelRegistry,
  service: ConnectionService,
  /** Updates the list of tools for agents, because the Google Drive tools need a connected account. */
  onConnectionsChanged: (reason: string) => Promise<void>,
): Unsubscribe {
  const answer = async (
    operation: () => Promise<GoogleDriveStatus>,
  ): Promise<GoogleDriveAnswer> => {
    try {
      return { success: true, ...(await operation()) };
    } catch (error) {
      const errorPhase = googleDriveConnectPhase(error);
      // The empty list doesn't mean that no account is connected, only that the operation failed.
      return {
        success: false,
        configured: service.configured,
        requiredScope: GOOGLE_DRIVE_SCOPE,
        connections: [],
        error: formatGoogleDriveConnectError(error),
        ...(errorPhase && { errorPhase }),
      };
    }
  };
  const change = (reason: string, operation: () => Promise<GoogleDriveStatus>) =>
    answer(async () => {
      // If the status can't be read, the operation still runs, and any connection it returns
      // counts as a change.
      const previousIds = await service.status().then(connectedIds, () => '');
      const status = await operation();
      // Connecting the same account again leaves the IDs equal, so the tools aren't refreshed.
      if (connectedIds(status) !== previousIds) {
        // A failed refresh is only logged, because the connection itself has already changed.
        await onConnectionsChanged(reason).catch((error) => {
          console.error(`Failed to refresh Google Drive tool catalog after ${reason}:`, error);
        });
      }
      return status;
    });

  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(googleDriveChannels.status, () => answer(() => service.status())),
    channels.handle(googleDriveChannels.connect, () =>
      change('google-drive-connect', () => service.connect()),
    ),
    channels.handle(googleDriveChannels.disconnect, (_sender, googleAccountId) =>
      change('google-drive-disconnect', () => service.disconnect(googleAccountId)),
    ),
  );
  return cleanUps.run;
}
