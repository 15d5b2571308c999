import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { ActorSnapshot } from '../../services/cloud/actors/actor-records';
import type { ActorTurnError } from './transcript-row';

/** Errors that are shown in a card of their own. */
const TURN_ERROR_CODES: ReadonlySet<unknown> = new Set([
  'actor_owner_lost',
  'actor_user_left',
  'codex_oauth_reconnect_required',
  'routing_funding_changed',
  'managed_included_usage_insufficient',
  'managed_credits_insufficient',
  'managed_concurrency_exceeded',
  'managed_provider_rate_limited',
  'managed_provider_payment_required',
  'chatgpt_usage_limit_reached',
  'attachment_payload_limit_exceeded',
  'actor_workflow_failed',
]);
/** Transient errors, such as a reached usage limit. */
const TRANSIENT_ERROR_CODES: ReadonlySet<unknown> = new Set([
  'chatgpt_usage_limit_reached',
  'provider_rate_limited',
  'provider_overloaded',
]);

/** Whether an error is shown in a card. This includes all errors of model providers. */
const hasCard = (code: string) => TURN_ERROR_CODES.has(code) || code.startsWith('provider_');

function errorWithCard(data: Record<string, unknown>): ActorTurnError | null {
  const { code, message, retryable, suggested_action, reset_at } = data;
  if (!hasText(code) || !hasCard(code) || !hasText(message)) return null;
  const resetsAt = TRANSIENT_ERROR_CODES.has(code) && Number.isSafeInteger(reset_at);
  return {
    code,
    message,
    ...(typeof retryable === 'boolean' && { retryable }),
    ...(typeof suggested_action === 'string' && { suggestedAction: suggested_action }),
    ...(resetsAt && Number(reset_at) > 0 && { resetAt: Number(reset_at) }),
  };
}

/**
 * Returns the error message of an answer. If the error has a card of its own, also returns the error object that the
 * card displays.
 */
export function getTurnError(snapshot: ActorSnapshot | null): {
  text: string;
  error: ActorTurnError | null;
} {
  const units = (snapshot?.units ?? []).filter(({ type }) => type === 'error');
  const errors = units.map(({ data }) => data).filter(isRecord);
  const text =
    errors.map(({ message }) => message).find(hasText) ??
    (hasText(snapshot?.error) ? snapshot.error : undefined) ??
    (units.length > 0 ? 'The response could not be completed. Try again.' : '');
  return { text, error: errors.map(errorWithCard).findLast((error) => error !== null) ?? null };
}
