/*
 * Reads the user's provider credentials from the service, after asking the main process to detect
 * those on this computer. Both readers share `readConfiguration`, which fixes that order;
 * `getProviders` also reduces the answer to availability flags.
 */
import { getCredentialsApi } from '../../platform/main-process';
import { errorWithStatus, read } from '../request';
import { getManagedInferenceCredits } from './credits';
import type { ProviderAvailability } from './model-selection';
import { type CredentialReadiness, providerAvailabilityFromConfig } from './provider-configuration';

/**
 * Detection is optional: a missing API or method skips the whole chain, and a rejected promise is
 * ignored, so the request still follows.
 */
async function refreshMachineDetection(): Promise<void> {
  await getCredentialsApi()
    ?.detectMachine?.(false)
    .catch(() => {});
}

async function readConfiguration<Answer>(
  name: 'providers' | 'readiness',
  failure: string,
): Promise<Answer> {
  await refreshMachineDetection();
  return read(`/config/credentials/${name}`, errorWithStatus(failure));
}

async function getProviders(): Promise<ProviderAvailability> {
  return providerAvailabilityFromConfig(
    await readConfiguration('providers', 'Failed to get provider config'),
  );
}

export const credentialRequests = {
  getManagedInferenceCredits,
  getProviders,
  getReadiness: () =>
    readConfiguration<CredentialReadiness>('readiness', 'Failed to get readiness'),
};
