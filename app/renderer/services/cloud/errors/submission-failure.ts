/*
 * Turns whatever was thrown while a prompt was being sent into a code, a classification, a retry
 * flag and a text for the user. The entry point reads the usable fields from the error, keeps a
 * classification that the error already carries or derives one, then fills in a missing code and
 * picks the text. That order matters, because the default code depends on the classification and
 * the text depends on both. The functions keep no state: they look things up in the code sets and
 * text tables.
 */
import { redactSecrets } from '../../../../../base/common/redact-secrets';

/**
 * How a failed prompt can be handled:
 * - `submission_ambiguous`: The service may have received it. Check that before sending it again.
 * - `transient_retryable`: It certainly had no effect, and can be sent again.
 * - `terminal_actionable`: It will fail again until the user changes something.
 */
export type ChatErrorClassification =
  'submission_ambiguous' | 'transient_retryable' | 'terminal_actionable';

/**
 * Typed as `unknown[]` so that `includes` accepts any value, while `satisfies` still rejects a
 * misspelled entry. It does not check completeness: a classification added to the union but not to
 * this list would be parsed as undefined.
 */
const CLASSIFICATIONS: readonly unknown[] = [
  'submission_ambiguous',
  'transient_retryable',
  'terminal_actionable',
] satisfies ChatErrorClassification[];

export interface SubmissionFailure {
  code: string;
  classification: ChatErrorClassification;
  /**
   * True for ambiguous failures as well as transient ones, so check `classification` before
   * sending the prompt again without asking the service.
   */
  retryable: boolean;
  /** The message for the user. */
  message: string;
}

export const AMBIGUOUS_SUBMISSION_CODES = new Set(['prompt_submission_ambiguous']);
/**
 * These codes outrank both the HTTP status and `afterDispatch`: `runtime_unavailable` with status
 * 400 is still transient. Add a code only if the prompt certainly had no effect, or a retry could
 * send it twice.
 */
export const TRANSIENT_SUBMISSION_CODES = new Set([
  'disk_full',
  'host_runtime_unavailable',
  'prompt_submission_recovery_pending',
  'runtime_binding_stale',
  'runtime_disconnected',
  'runtime_not_operational',
  'runtime_owner_mismatch',
  'runtime_unavailable',
  'runtime_unknown',
  'origin_runtime_disconnected',
  'origin_runtime_generation_mismatch',
  'origin_runtime_owner_unreachable',
  'origin_runtime_unavailable',
  'origin_runtime_unknown',
  'sidecar_backend_rate_limited',
  'sidecar_backend_unavailable',
  'sidecar_process_restarting',
  'sidecar_process_unavailable',
]);
export const TERMINAL_SUBMISSION_CODES = new Set([
  'auth_required',
  'invalid_attachment',
  'invalid_funding_mode',
  'context_length',
  'context_over_budget',
  'missing_prompt_payload',
  'provider_context_limit',
  'provider_credentials_invalid',
  'provider_model_unavailable',
  'sidecar_backend_auth_failed',
  'sidecar_backend_request_rejected',
  'sidecar_internal_error',
  'sidecar_invalid_request',
  'unsupported_attachment',
  'unsupported_model',
]);

/** The codes of errors that will occur again unless the user changes the prompt. */
export const PERMANENT_REFUSAL_CODES: ReadonlySet<string> = new Set([
  'context_length',
  'context_over_budget',
  'invalid_attachment',
  'missing_prompt_payload',
  'provider_context_limit',
  'provider_model_unavailable',
  'sidecar_invalid_request',
  'unsupported_attachment',
  'unsupported_model',
]);

const SIGN_IN_AGAIN = 'Sign in again to send messages.';
const UNSUITABLE_ATTACHMENT = 'One or more attachments cannot be sent with this model.';
const TOO_LARGE = 'This message is too large for the selected model.';

/**
 * A text here wins over the text for the classification, so `disk_full` gets its own advice
 * although it is transient.
 */
const TEXT_BY_CODE: Readonly<Record<string, string>> = {
  auth_required: SIGN_IN_AGAIN,
  sidecar_backend_auth_failed: SIGN_IN_AGAIN,
  disk_full: 'The disk is full. Free up some space, then try again.',
  host_runtime_unavailable:
    'The computer where this chat runs is offline. Open Vostrel on that computer, then try again.',
  sidecar_backend_rate_limited: 'The service is busy. Try again shortly.',
  prompt_submission_recovery_pending:
    'Finish retrying the previous message before sending another.',
  invalid_attachment: UNSUITABLE_ATTACHMENT,
  unsupported_attachment: UNSUITABLE_ATTACHMENT,
  unsupported_model: 'The selected model cannot accept this prompt.',
  context_length: TOO_LARGE,
  context_over_budget: TOO_LARGE,
};

/**
 * `terminal_actionable` has no entry on purpose of the lookup below: such failures show the
 * error's own message instead.
 */
const TEXT_BY_CLASSIFICATION: Readonly<Partial<Record<ChatErrorClassification, string>>> = {
  submission_ambiguous:
    'Vostrel lost its connection while sending. Your message is saved. Try again to check whether it was sent.',
  transient_retryable:
    'Vostrel couldn’t send your message because the connection was interrupted. Your message is saved. Try again.',
};

/**
 * Returns undefined for an unknown value, so that the caller can fall back to `classify` with
 * `??`.
 */
export function parseChatErrorClassification(value: unknown): ChatErrorClassification | undefined {
  return CLASSIFICATIONS.includes(value) ? (value as ChatErrorClassification) : undefined;
}

export function submissionErrorMessage(
  message: string,
  code: string,
  classification: ChatErrorClassification,
): string {
  // The code can come from outside. Without the own-property check, a code such as `constructor`
  // would find an inherited function instead of a text.
  const byCode = Object.hasOwn(TEXT_BY_CODE, code) ? TEXT_BY_CODE[code] : undefined;
  // For example, `runtime_unknown` has no text of its own and gets the transient one, while
  // `provider_credentials_invalid` shows the error's message with secrets redacted. A blank
  // message ends in the general text.
  return (
    byCode ??
    TEXT_BY_CLASSIFICATION[classification] ??
    (message.trim() ? redactSecrets(message) : 'The message could not be sent. Try again.')
  );
}

/**
 * Null means that the error had no usable value for the field.
 */
interface FailureFacts {
  code: string | null;
  status: number | null;
  retryable: boolean;
  afterDispatch: boolean;
}

/**
 * Determines how a failed prompt can be handled. Checks the error code first, because the error code is more specific
 * than the HTTP status.
 */
function classify({
  code,
  status,
  retryable,
  afterDispatch,
}: FailureFacts): ChatErrorClassification {
  if (code && AMBIGUOUS_SUBMISSION_CODES.has(code)) return 'submission_ambiguous';
  if (code && TRANSIENT_SUBMISSION_CODES.has(code)) return 'transient_retryable';
  if (code && TERMINAL_SUBMISSION_CODES.has(code)) return 'terminal_actionable';
  // Must come before the 4xx check, which would otherwise make timeouts and rate limits terminal.
  if (status === 408 || status === 429) return 'transient_retryable';
  // Applies even after dispatch, because a 4xx status means that the request was refused.
  if (status !== null && status >= 400 && status < 500) return 'terminal_actionable';
  // The prompt may have been sent, and the service may have stored it before the error occurred.
  if (afterDispatch) return 'submission_ambiguous';
  // Only reached before dispatch. Status 503 is transient here, but ambiguous after dispatch; no
  // status and no retry flag gives terminal.
  return retryable || (status !== null && status >= 500)
    ? 'transient_retryable'
    : 'terminal_actionable';
}

/**
 * Used only if the error has no code. Statuses 401 and 429 come first because their codes lead to
 * more specific texts than the classification does.
 */
function getDefaultCode(status: number | null, classification: ChatErrorClassification): string {
  if (status === 401) return 'auth_required';
  if (status === 429) return 'sidecar_backend_rate_limited';
  switch (classification) {
    case 'submission_ambiguous':
      return 'prompt_submission_ambiguous';
    case 'transient_retryable':
      return 'sidecar_backend_unavailable';
    case 'terminal_actionable':
      return 'prompt_submission_failed';
  }
}

/**
 * Determines how a failed prompt can be handled, and which message to show. `afterDispatch` means that the prompt may
 * already have been sent.
 */
export function classifySubmissionError(error: unknown, afterDispatch = false): SubmissionFailure {
  // Thrown strings and null become an empty object, so the reads below cannot fail. Before
  // dispatch, such an error ends as `prompt_submission_failed` with the general text.
  const facts = (typeof error === 'object' && error !== null ? error : {}) as {
    [name: string]: unknown;
  };
  // `errorCode` counts only if `code` is null or undefined. An empty `code` does not fall through
  // to it.
  const receivedCode = facts.code ?? facts.errorCode;
  const code = typeof receivedCode === 'string' && receivedCode.trim() ? receivedCode : null;
  const status = typeof facts.status === 'number' ? facts.status : null;
  const retryable = facts.retryable === true;
  // A valid classification on the error wins over everything else, even over `afterDispatch`.
  const classification =
    parseChatErrorClassification(facts.classification) ??
    classify({ code, status, retryable, afterDispatch });
  const finalCode = code ?? getDefaultCode(status, classification);
  const message = typeof facts.message === 'string' ? facts.message : '';
  // The retry flag is computed anew, so an error with status 400 and `retryable: true` still comes
  // out as not retryable.
  return {
    code: finalCode,
    classification,
    retryable: classification !== 'terminal_actionable',
    message: submissionErrorMessage(message, finalCode, classification),
  };
}
