import { machineCredentials } from '../../platform/main-process';
import { read, withStatus } from '../request';
import { getManagedInferenceCredits } from './credits';
import type { CredentialReadiness } from './provider-configuration';

/** Lets the main process look for sign-ins on this computer; what it finds goes along by itself. */
async function refreshMachineDetection(): Promise<void> {
  await machineCredentials()
    ?.detectMachine?.(false)
    .catch(() => {});
}

async function getReadiness(): Promise<CredentialReadiness> {
  await refreshMachineDetection();
  return read('/config/credentials/readiness', withStatus('Failed to get readiness'));
}

export const credentialRequests = { getManagedInferenceCredits, getReadiness };
