/*
 * Connects the window's two custody channels to the main process: requests for a backup go to
 * `backups`, and questions about the state go to `service`. A project ID that isn't valid gets the
 * idle state without reaching the service.
 */
import { CleanUps } from '../../../../../base/common/clean-ups';
import { isProjectId } from '../../../../../base/common/vostrel-git-addresses';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { custodyChannels } from '../../contract/custody';
import type { ForgeCustodyService } from './custody-service';
import type { ProjectBackups } from './project-backups';

/** Handles the channels by which the window requests backups and reads their state. */
export function setupForgeCustodyIpc(
  channels: ChannelRegistry,
  {
    service,
    backups,
  }: {
    service: Pick<ForgeCustodyService, 'stateFor'>;
    backups: Pick<ProjectBackups, 'requested'>;
  },
): Unsubscribe {
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(custodyChannels.custodyRequestBackup, (_sender, request) =>
      backups.requested(request).catch((error) => {
        // The error ends here: the window gets an ordinary reply with `success: false`, and the
        // details are only logged.
        console.error('[custody] requestBackup threw; reporting failure:', error);
        return { success: false };
      }),
    ),
    channels.handle(custodyChannels.custodyGetState, (_sender, projectId) =>
      isProjectId(projectId) ? service.stateFor(projectId) : { kind: 'idle' },
    ),
  );
  return cleanUps.run;
}
