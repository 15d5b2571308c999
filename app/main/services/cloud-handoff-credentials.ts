import type { Backend } from '../backend/backend';
import { getReadySidecarClient } from '../backend/ready-sidecar-client';

export async function prepareCloudHandoffCredentials(
  backend: Backend,
  originRuntimeId: string,
): Promise<void> {
  await backend.refreshCredentials({ forceMachineRecheck: false });
  const options = { waitsForStart: true };
  const client = await getReadySidecarClient(backend, 'runtime-handoff', options).catch((cause) => {
    throw new Error('Desktop runtime is reconnecting. Retry Continue on Cloud.', { cause });
  });
  await client.prepareCloudHandoff(originRuntimeId);
}
