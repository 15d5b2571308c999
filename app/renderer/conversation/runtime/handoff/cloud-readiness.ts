import type { HandoffReadinessAnswer } from '../../../../features/runtime-handoff/contract/runtime-handoff';
import type { CloudReadiness } from '../../../handoff/handoff-state';

const RECOVERING = 'Cloud connection is recovering automatically.';

/** Determines from the main process's response whether the user can continue the chat in the cloud. */
export function parseCloudReadiness(response: HandoffReadinessAnswer): CloudReadiness {
  const readiness = response.success ? response.readiness : null;
  const isReady = readiness?.ready === true;
  const requiresUserAuth = response.success
    ? readiness?.requires_user_auth === true
    : response.requiresUserAuth === true;
  const isRepairing = !isReady && !requiresUserAuth && readiness?.repairing !== false;
  const hasProblem = !isReady && (isRepairing || requiresUserAuth);
  const reason = response.success ? readiness?.reason : response.error;
  return {
    isReady,
    isRepairing,
    requiresUserAuth,
    isChecking: false,
    error: hasProblem ? reason || RECOVERING : null,
  };
}

export const UNREACHABLE: CloudReadiness = {
  isReady: false,
  isRepairing: true,
  requiresUserAuth: false,
  isChecking: false,
  error: 'Cloud connection is recovering. Vostrel will retry automatically.',
};
