/*
 * Turns whatever a submission threw into a failure with a known code, a fixed message and a
 * classification. The classification decides the message and whether a retry is offered.
 * `isDefinitelyRejected` then uses the finished failure to decide whether the kept prompt may be
 * dropped. If in doubt, the outcome counts as ambiguous, so that a prompt which may have been
 * accepted isn't replaced by another under the same IDs.
 */
import {
  hasAgentRuntimeRejectedCall,
  isSubmissionErrorClassification,
} from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import type { PromptSubmissionResult } from '../../../shared/prompt-submission';

type Failure = Extract<PromptSubmissionResult, { success: false }>;
type Classification = Failure['classification'];

/** Errors that can't be fixed by sending the same prompt again. */
const REFUSED_PROMPT_CODES = new Set([
  'auth_required',
  'sidecar_backend_auth_failed',
  'sidecar_backend_request_rejected',
  'unsupported_model',
  'unsupported_attachment',
  'invalid_attachment',
  'invalid_funding_mode',
  'context_length',
  'context_over_budget',
]);
/**
 * Without a valid classification, and unless `retryable` is false, these codes lead to a retryable
 * failure.
 */
const TEMPORARY_ERROR_CODES = new Set([
  'disk_full',
  'sidecar_backend_unavailable',
  'sidecar_backend_rate_limited',
]);
/**
 * A code outside this set is handled as if there were none, and is reported as
 * `prompt_submission_ambiguous`.
 */
const TRUSTED_PROMPT_ERROR_CODES = new Set([
  ...REFUSED_PROMPT_CODES,
  ...TEMPORARY_ERROR_CODES,
  'conversation_actor_host_mismatch',
  'missing_prompt_payload',
  'origin_runtime_disconnected',
  'origin_runtime_generation_mismatch',
  'origin_runtime_owner_unreachable',
  'origin_runtime_unavailable',
  'origin_runtime_unknown',
  'prompt_submission_ambiguous',
  'runtime_binding_stale',
  'runtime_disconnected',
  'runtime_generation_mismatch',
  'runtime_not_operational',
  'runtime_admission_timeout',
  'runtime_admission_busy',
  'runtime_admission_cancelled',
  'runtime_configuration_changed',
  'runtime_session_changed',
  'runtime_owner_mismatch',
  'runtime_unavailable',
  'runtime_unknown',
  'sidecar_backend_conflict',
  'sidecar_internal_error',
  'sidecar_invalid_request',
  'sidecar_not_configured',
  'sidecar_operation_failed',
]);
/** Errors that occur before the runtime has accepted the prompt. The prompt can therefore be sent again. */
const NOT_ACCEPTED_CODES = ['missing_prompt_payload', 'sidecar_not_configured'];

/**
 * The window gets one of these texts, and the message of the error itself is not passed on.
 */
const MESSAGES: Record<Classification, string> = {
  submission_ambiguous: 'The prompt submission outcome is not yet known.',
  transient_retryable: 'The service is temporarily unavailable.',
  terminal_actionable: 'The prompt could not be sent.',
};

/**
 * The order of the checks matters: an explicit classification beats the `retryable` flag, and that
 * flag beats what the code suggests.
 */
function classify(
  code: string | null,
  { classification, retryable }: { classification?: unknown; retryable?: unknown },
): Classification {
  // Without a known code, a classification sent along is ignored too.
  if (code === null) return 'submission_ambiguous';
  // This keeps `runtime_unknown` ambiguous if the error says so, although the code alone could
  // suggest a refusal.
  if (isSubmissionErrorClassification(classification)) return classification;
  if (retryable === false) return 'terminal_actionable';
  if (hasAgentRuntimeRejectedCall(code) || TEMPORARY_ERROR_CODES.has(code))
    return 'transient_retryable';
  // Listed codes with no rule of their own, such as `sidecar_backend_conflict`, end up as
  // ambiguous unless a check above has applied.
  return REFUSED_PROMPT_CODES.has(code) ? 'terminal_actionable' : 'submission_ambiguous';
}

/**
 * Converts an error to the failure that the window receives. `admissionRejected` is true only if it is certain that the
 * prompt wasn't accepted.
 */
export function structuredPromptIpcError(error: unknown): Omit<Failure, 'success'> {
  // A thrown text or null has no fields to read, so it ends up with a null code and an ambiguous
  // outcome.
  const details = typeof error === 'object' && error !== null ? error : {};
  const { code: receivedCode } = details as { code?: unknown };
  const code =
    typeof receivedCode === 'string' && TRUSTED_PROMPT_ERROR_CODES.has(receivedCode)
      ? receivedCode
      : null;
  const classification = classify(code, details);
  const isRefusedByRuntime = code !== null && hasAgentRuntimeRejectedCall(code);
  // `unsupported_model` gives `admissionRejected: false` here, yet `isDefinitelyRejected` still
  // returns true for it, because it is a refused code with a terminal classification.
  return {
    error: MESSAGES[classification],
    code: code ?? 'prompt_submission_ambiguous',
    retryable: classification !== 'terminal_actionable',
    classification,
    admissionRejected: isRefusedByRuntime && classification !== 'submission_ambiguous',
  };
}

/**
 * Returns whether it is certain that the prompt wasn't accepted. If so, another prompt can be sent with the same IDs.
 */
export const isDefinitelyRejected = ({
  admissionRejected,
  classification,
  code,
}: Omit<Failure, 'success'>): boolean =>
  admissionRejected ||
  NOT_ACCEPTED_CODES.includes(code) ||
  code === 'invalid_funding_mode' ||
  (classification === 'terminal_actionable' && REFUSED_PROMPT_CODES.has(code));
