import type { HandoffReadinessAnswer } from '../../../../features/runtime-handoff/contract/runtime-handoff';
import type { CloudReadiness } from '../../../handoff/handoff-state';

const RECOVERING = 'Cloud connection is recovering automatically.';

/** Converts the response of the main process to whether the user can continue in the cloud. */
export function readinessOf(answer: HandoffReadinessAnswer): CloudReadiness {
  const readiness = answer.success ? answer.readiness : null;
  const isReady = readiness?.ready === true;
  const requiresUserAuth =
    (!answer.success && answer.requiresUserAuth === true) || readiness?.requires_user_auth === true;
  const isRepairing = !isReady && !requiresUserAuth && readiness?.repairing !== false;
  const isQuiet = isReady || !(isRepairing || requiresUserAuth);
  const message = readiness?.reason || (answer.success ? null : answer.error) || RECOVERING;
  return {
    isReady,
    isRepairing,
    requiresUserAuth,
    isChecking: false,
    error: isQuiet ? null : message,
  };
}

export const UNREACHED: CloudReadiness = {
  isReady: false,
  isRepairing: true,
  requiresUserAuth: false,
  isChecking: false,
  error: 'Cloud connection is recovering. Vostrel will retry automatically.',
};
