import type { BackendStatus } from '../../../shared/channels/backend';
import { RuntimeAdmissionError } from '../cloud/errors/runtime-admission-error';
import { localRuntime } from '../platform/main-process';

export interface AdmissionOptions {
  /** The runtime may take prompts although its link to the cloud is being mended. */
  allowSubmissionRecovery?: boolean;
  /** A stop needs no link to the cloud. */
  allowLocalCancellation?: boolean;
}

export function admitsToRuntime(status: BackendStatus | null, options: AdmissionOptions): boolean {
  if (status?.ready !== true || status.sidecarStatus !== 'ready') return false;
  return (
    options.allowLocalCancellation === true ||
    status.runtimeConnected === true ||
    (options.allowSubmissionRecovery === true && status.runtimePromptSubmissionAvailable === true)
  );
}

/** The bridge to the agent runtime of this computer, once it can take the request. */
export async function requireRuntimeAdmission(options: AdmissionOptions = {}) {
  const runtime = localRuntime();
  if (!runtime?.sidecar) throw new Error('The local runtime is offline or unavailable.');
  const status = await runtime.getStatus().catch(() => null);
  if (!admitsToRuntime(status, options)) {
    throw new RuntimeAdmissionError(
      'The backend connection is unavailable. Your draft is preserved.',
    );
  }
  return runtime.sidecar;
}
