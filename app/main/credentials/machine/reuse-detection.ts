import type { MachineCredentialDetection } from '../../../shared/channels/credentials';

const CLAUDE_AUTH_STATUS_CACHE_TTL_MS = 300_000;
const CODEX_SUBSCRIPTION_PROOF_REUSE_MS = 240_000;
const CODEX_MODEL_DISCOVERY_RETRY_BASE_MS = 15_000;
const CODEX_MODEL_DISCOVERY_RETRY_MAX_MS = 60_000;

/** Returns whether a time is less than `maxAgeMs` ago; false if it is missing or in the future. */
export const isRecent = (timestamp: string | null | undefined, maxAgeMs: number, nowMs: number) => {
  const age = nowMs - Date.parse(timestamp ?? '');
  return age >= 0 && age < maxAgeMs;
};

/** Returns how long the list of Codex models can be reused. After a failed request, the time is shorter. */
function getCodexReuseMs(status: string, failures: number): number {
  if (status !== 'failed' && status !== 'cached') return CODEX_SUBSCRIPTION_PROOF_REUSE_MS;
  const doublings = Math.min(3, Math.max(0, failures - 1));
  return Math.min(
    CODEX_MODEL_DISCOVERY_RETRY_MAX_MS,
    CODEX_MODEL_DISCOVERY_RETRY_BASE_MS * 2 ** doublings,
  );
}

/**
 * Returns whether the last check for sign-ins to Claude Code and Codex is recent enough to reuse its result. `failures`
 * is the number of consecutive failed requests for the Codex models. The more requests have failed, the longer the
 * result is reused.
 */
export function canReuseMachineDetection(
  { claude, codex, checked_at }: MachineCredentialDetection,
  now: number,
  failures = 1,
): boolean {
  if (!isRecent(claude.checked_at ?? checked_at, CLAUDE_AUTH_STATUS_CACHE_TTL_MS, now)) {
    return false;
  }
  if (!codex.subscription_connected) return true;
  const { model_discovery_status: status, last_successful_model_discovery_at: succeededAt } = codex;
  if (!isRecent(codex.checked_at ?? checked_at, getCodexReuseMs(status, failures), now))
    return false;
  // 'cached' means that the last request for the models failed and an earlier list is in use. Accept that list only if
  // it is recent.
  return status !== 'cached' || isRecent(succeededAt, CODEX_SUBSCRIPTION_PROOF_REUSE_MS, now);
}
