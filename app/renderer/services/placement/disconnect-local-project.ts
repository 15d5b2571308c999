import { SharedFlights } from '../../../../base/common/single-flight';
import { getProjectFoldersApi } from '../platform/main-process';

const disconnections = new SharedFlights<void>();

async function disconnect(projectId: string): Promise<void> {
  const answer = await getProjectFoldersApi()?.disconnectProject?.(projectId);
  if (answer && !answer.success) {
    throw new Error(answer.error || 'Local project cleanup is pending. Vostrel will retry.');
  }
}

/** Stops everything that this computer does for a project that the user has left or lost access to. */
export const disconnectLocalProject = (projectId: string): Promise<void> =>
  disconnections.run(projectId, () => disconnect(projectId));
