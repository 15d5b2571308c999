import type { ManagedGitConnection } from '../publishing/managed-remote';
import type { ForgeCredentialBroker } from './credential-broker';
import type { ForgeCustodyClient } from './forge-custody-client';

/** Returns the settings by which a project's checkout connects to Vostrel Git. Throws if `isCurrent` returns false. */
export type GetManagedGitConnection = (
  projectId: string,
  projectPath: string,
  isCurrent: () => boolean,
) => Promise<ManagedGitConnection>;

/**
 * Creates a function that returns a checkout's connection. The returned function throws if Vostrel Git isn't available.
 */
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
