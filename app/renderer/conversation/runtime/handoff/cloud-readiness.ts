/*
 * Converts the answer about cloud readiness into the state that the renderer keeps, and provides
 * the state for a request that fails without an answer.
 */
import type { HandoffReadinessAnswer } from '../../../../features/runtime-handoff/contract/runtime-handoff';
import type { CloudReadiness } from '../../../handoff/handoff-state';

const RECOVERING = 'Cloud connection is recovering automatically.';

/** Determines from the main process's response whether the user can continue the chat in the cloud. */
export function parseCloudReadiness(response: HandoffReadinessAnswer): CloudReadiness {
  if (!response.success) {
    const requiresUserAuth = response.requiresUserAuth === true;
    return {
      isReady: false,
      isRepairing: !requiresUserAuth,
      requiresUserAuth,
      isChecking: false,
      error: response.error || RECOVERING,
    };
  }
  const { readiness } = response;
  const isReady = readiness.ready === true;
  const requiresUserAuth = readiness.requires_user_auth === true;
  // Anything except an explicit `false` counts as repairing. For example, an answer with only
  // `ready: false` gives `isRepairing: true` and the recovery text, while a required sign-in rules
  // repairing out.
  const isRepairing = !isReady && !requiresUserAuth && readiness.repairing !== false;
  const hasProblem = !isReady && (isRepairing || requiresUserAuth);
  return {
    isReady,
    isRepairing,
    requiresUserAuth,
    isChecking: false,
    error: hasProblem ? readiness.reason || RECOVERING : null,
  };
}

/**
 * HandoffFollower uses this if the readiness request rejects, so it can keep checking.
 */
export const UNREACHABLE: CloudReadiness = {
  isReady: false,
  isRepairing: true,
  requiresUserAuth: false,
  isChecking: false,
  error: 'Cloud connection is recovering. Vostrel will retry automatically.',
};
