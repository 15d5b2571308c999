import type { RuntimeProof } from '../../features/project-source/main/custody/github/project-credentials';
import type { Backend } from '../backend/backend';
import { getReadySidecarClient } from '../backend/ready-sidecar-client';

/** Returns a proof of the agent runtime's identity, which the cloud service requires for access to repositories. */
export async function getProofOfRuntimeIdentity(backend: Backend | null): Promise<RuntimeProof> {
  if (!backend) throw new Error('The desktop runtime is unavailable. Retry after reconnecting.');
  const client = await getReadySidecarClient(backend, 'github-credentials', {
    waitsForStart: true,
  }).catch((cause) => {
    throw new Error('The desktop runtime is reconnecting. Retry shortly.', { cause });
  });
  return client.getRepositoryRuntimeProof();
}
