import type { BackendStatus } from '../../../shared/channels/backend';
import { RuntimeAdmissionError } from '../cloud/errors/runtime-admission-error';
import { getAgentRuntimeApi } from '../platform/main-process';

export interface AdmissionOptions {
  /** Allows prompts while the agent runtime is still reconnecting to the cloud service. */
  allowSubmissionRecovery?: boolean;
  /** Allows stopping an agent while the agent runtime has no connection to the cloud service. */
  allowLocalCancellation?: boolean;
}

export function canRuntimeAcceptRequests(
  status: BackendStatus | null,
  options: AdmissionOptions,
): boolean {
  if (status?.ready !== true || status.sidecarStatus !== 'ready') return false;
  return (
    options.allowLocalCancellation === true ||
    status.runtimeConnected === true ||
    (options.allowSubmissionRecovery === true && status.runtimePromptSubmissionAvailable === true)
  );
}

/** Returns the API of this computer's agent runtime. Throws an error if the runtime can't accept the request now. */
export async function requireRuntimeAdmission(options: AdmissionOptions = {}) {
  const runtime = getAgentRuntimeApi();
  if (!runtime?.sidecar) throw new Error('The local runtime is offline or unavailable.');
  const status = await runtime.getStatus().catch(() => null);
  if (!canRuntimeAcceptRequests(status, options)) {
    throw new RuntimeAdmissionError(
      'The backend connection is unavailable. Your draft is preserved.',
    );
  }
  return runtime.sidecar;
}
