import { CleanUps } from '../../../../../base/common/clean-ups';
import { createFence } from '../../../../../base/common/fence';
import { isProjectId } from '../../../../../base/common/forge-remote';
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import type { ChannelRegistry, Unsubscribe } from '../../../../shell';
import { custodyChannels, type SourceStorageProvider } from '../../contract/custody';
import type { GitIdentity } from '../publishing/commit';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import type { ForgeCustodyService } from './custody-service';

export interface CustodyChannelOptions {
  service: Pick<ForgeCustodyService, 'requestBackup' | 'stateFor'>;
  authorizeProjectRoot: AuthorizeProjectRoot;
  getProjectRootGeneration: () => number;
  /** Null for a project that has no home yet, and while the cloud service does not answer. */
  getProjectSourceProvider: (projectId: string) => Promise<SourceStorageProvider | null>;
}

const CHECKPOINT_IDENTITY: GitIdentity = {
  name: 'Vostrel Checkpoint',
  email: 'checkpoint@vostrel.invalid',
};

/**
 * Only for a folder of this account, and never for a project on GitHub. Where the cloud service does not
 * answer, the backup fails for all to see, and is tried again.
 */
async function backUp(
  request: unknown,
  options: CustodyChannelOptions,
): Promise<{ success: boolean }> {
  const { projectId, projectPath } = isRecord(request) ? request : {};
  if (!isProjectId(projectId) || !hasText(projectPath)) return { success: false };
  const isCurrent = createFence(options.getProjectRootGeneration);
  if (!(await options.authorizeProjectRoot(projectPath)) || !isCurrent()) return { success: false };
  const provider = await options.getProjectSourceProvider(projectId).catch(() => null);
  if (provider === 'github' || !isCurrent()) return { success: false };
  const identity = CHECKPOINT_IDENTITY;
  await options.service.requestBackup({ projectId, projectPath, identity, isCurrent });
  return { success: true };
}

export function setupForgeCustodyIpc(
  channels: ChannelRegistry,
  options: CustodyChannelOptions,
): Unsubscribe {
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(custodyChannels.custodyRequestBackup, (_sender, request) =>
      backUp(request, options).catch((error) => {
        console.error('[custody] requestBackup threw; reporting failure:', error);
        return { success: false };
      }),
    ),
    channels.handle(custodyChannels.custodyGetState, (_sender, projectId) =>
      isProjectId(projectId) ? options.service.stateFor(projectId) : { kind: 'idle' },
    ),
  );
  return cleanUps.run;
}
