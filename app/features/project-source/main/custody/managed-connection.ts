import type { ManagedGitConnection } from '../publishing/managed-remote';
import type { ForgeCredentialBroker } from './credential-broker';
import type { ForgeCustodyClient } from './forge-custody-client';

/** `isCurrent` tells whether the step that needs the connection may still go on. */
export type GetManagedGitConnection = (
  projectId: string,
  projectPath: string,
  isCurrent: () => boolean,
) => Promise<ManagedGitConnection>;

/** How a project's checkout reaches Vostrel Git; fails while that is not offered. */
export const createManagedGitConnection =
  (
    broker: Pick<ForgeCredentialBroker, 'start' | 'connectionFor'>,
    client: Pick<ForgeCustodyClient, 'currentCapability'>,
  ): GetManagedGitConnection =>
  async (projectId, _projectPath, isCurrent) => {
    if (!isCurrent()) throw new Error('Workspace changed while preparing Vostrel Git.');
    await broker.start();
    const { enabled, pushBaseUrl, certificate } = await client.currentCapability();
    if (!enabled || !pushBaseUrl) throw new Error('Vostrel Git is currently unavailable.');
    return broker.connectionFor(projectId, { pushBaseUrl, certificate });
  };
