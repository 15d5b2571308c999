import { type Metadata, type ServiceError, status } from '@grpc/grpc-js';
import {
  hasAgentRuntimeRejectedCall,
  isSubmissionErrorClassification,
  type SubmissionErrorClassification,
} from './sidecar-readiness';

const UNKNOWN_OUTCOME = 'The prompt submission outcome is not yet known.';
const UNAVAILABLE = 'The service is temporarily unavailable.';
const NOT_COMPLETED = 'The local runtime could not complete the operation.';
const TOO_LARGE = 'This message is too large for the selected model.';
const SIGN_IN = 'Sign in again to continue.';
const UNFIT_ATTACHMENT = 'One or more attachments cannot be sent with this model.';

/**
 * The messages that users see when the runtime reports an error, by error code. The runtime's own messages may
 * contain details that users shouldn't see.
 */
const SAFE_SIDECAR_ERROR_MESSAGES: Record<string, string> = {
  auth_required: SIGN_IN,
  commit_draft_unavailable: 'Could not generate a commit message. Try again or enter one manually.',
  context_length: TOO_LARGE,
  context_over_budget: TOO_LARGE,
  conversation_actor_host_mismatch: 'This conversation moved to another runtime.',
  disk_full: 'The disk is full. Free up some space, then try again.',
  draft_model_unavailable:
    'No API key, plan or Vostrel credits can run a model to write this text. Add credits or connect a provider, or enter it manually.',
  invalid_funding_mode: 'The selected funding mode is not available.',
  invalid_attachment: UNFIT_ATTACHMENT,
  managed_context_limit_exceeded: TOO_LARGE,
  missing_prompt_payload: 'The prompt is incomplete.',
  pr_draft_unavailable:
    'Could not generate PR text. Try again or enter a title and description manually.',
  prompt_submission_ambiguous: UNKNOWN_OUTCOME,
  runtime_binding_stale: 'The runtime connection changed. Reconnecting may resolve this.',
  runtime_not_operational: 'The local runtime is reconnecting.',
  runtime_admission_timeout: 'Vostrel could not confirm the connection. Try sending again.',
  runtime_admission_busy: 'Another prompt is still being admitted. Try again shortly.',
  runtime_admission_cancelled: 'Prompt stopped before sending.',
  runtime_configuration_changed: 'The runtime configuration changed. Try sending again.',
  runtime_session_changed: 'The session changed. Review your prompt before sending again.',
  sidecar_backend_auth_failed: SIGN_IN,
  sidecar_backend_rate_limited: 'The service is busy. Try again shortly.',
  sidecar_backend_request_rejected: 'The prompt could not be accepted.',
  sidecar_backend_unavailable: UNAVAILABLE,
  sidecar_command_timeout: 'The local runtime did not respond in time. Retry the operation.',
  sidecar_internal_error: NOT_COMPLETED,
  sidecar_invalid_request: 'The request was invalid.',
  sidecar_not_configured: 'The local runtime is not configured.',
  sidecar_operation_failed: NOT_COMPLETED,
  unsupported_attachment: UNFIT_ATTACHMENT,
  unsupported_model: 'The selected model cannot accept this prompt.',
};

const TRUSTED_SIDECAR_ERROR_CODES = new Set([
  ...Object.keys(SAFE_SIDECAR_ERROR_MESSAGES),
  'origin_runtime_disconnected',
  'origin_runtime_generation_mismatch',
  'origin_runtime_owner_unreachable',
  'origin_runtime_unavailable',
  'origin_runtime_unknown',
  'runtime_disconnected',
  'runtime_generation_mismatch',
  'runtime_owner_mismatch',
  'runtime_unavailable',
  'runtime_unknown',
  'sidecar_backend_conflict',
]);

export interface SidecarErrorOptions {
  code?: string;
  retryable?: boolean;
  classification?: SubmissionErrorClassification;
}

export class SidecarCommandError extends Error {
  override readonly name = 'SidecarCommandError';
  readonly code: string | undefined;
  readonly retryable: boolean;
  readonly classification: SubmissionErrorClassification;

  constructor(
    message: string,
    { code, retryable = false, classification }: SidecarErrorOptions = {},
  ) {
    super(message);
    this.code = code || undefined;
    this.retryable = retryable;
    this.classification =
      classification ?? (retryable ? 'transient_retryable' : 'terminal_actionable');
  }
}

export interface CallErrorOptions {
  /** The message for a timeout. It is used only if `SAFE_SIDECAR_ERROR_MESSAGES` contains none for the error code. */
  timeoutMessage?: string;
  /**
   * Whether the call submits a prompt. If such a call gets no response, the runtime may still have accepted the prompt.
   */
  submission?: boolean;
}

function firstText(metadata: Metadata | undefined, name: string): string | null {
  const [value] = metadata?.get(name) ?? [];
  return value ? String(value) : null;
}

const UNKNOWN_OUTCOME_CODES = [status.DEADLINE_EXCEEDED, status.UNAVAILABLE, status.INTERNAL];

/**
 * Decides how to handle a failed call. `knownCode` is the runtime's own error code, or null if the runtime returned
 * none or an unknown one. It takes precedence over the gRPC status.
 */
function classify(
  knownCode: string | null,
  error: Partial<ServiceError>,
  mayHaveAcceptedPrompt: boolean,
): SubmissionErrorClassification {
  if (knownCode) {
    const statedClass = firstText(error.metadata, 'vostrel-error-class');
    if (isSubmissionErrorClassification(statedClass)) return statedClass;
    if (hasAgentRuntimeRejectedCall(knownCode)) return 'transient_retryable';
  }
  if (mayHaveAcceptedPrompt) return 'submission_ambiguous';
  const isMarkedRetryable =
    knownCode !== null && firstText(error.metadata, 'vostrel-retryable') === 'true';
  const isTemporary = error.code === status.UNAVAILABLE || error.code === status.DEADLINE_EXCEEDED;
  return isMarkedRetryable || isTemporary ? 'transient_retryable' : 'terminal_actionable';
}

/** Returns an error code based on the gRPC status. Used for errors to which the runtime has given no known code. */
function codeOfCallStatus(callStatus: number | undefined, mayHaveAcceptedPrompt: boolean): string {
  if (mayHaveAcceptedPrompt) return 'prompt_submission_ambiguous';
  if (callStatus === status.DEADLINE_EXCEEDED) return 'sidecar_command_timeout';
  if (callStatus === status.UNAVAILABLE) return 'sidecar_backend_unavailable';
  return 'sidecar_internal_error';
}

/** Converts a gRPC error to one whose message can be shown to users. */
export function toSidecarError(
  error: Partial<ServiceError>,
  { timeoutMessage, submission = false }: CallErrorOptions = {},
): SidecarCommandError {
  const statedCode = firstText(error.metadata, 'vostrel-error-code');
  const knownCode = statedCode && TRUSTED_SIDECAR_ERROR_CODES.has(statedCode) ? statedCode : null;
  const mayHaveAcceptedPrompt =
    submission && UNKNOWN_OUTCOME_CODES.some((code) => code === error.code);
  const code = knownCode ?? codeOfCallStatus(error.code, mayHaveAcceptedPrompt);
  const classification = classify(knownCode, error, mayHaveAcceptedPrompt);

  const messageForClass = {
    submission_ambiguous: UNKNOWN_OUTCOME,
    transient_retryable: UNAVAILABLE,
    terminal_actionable: NOT_COMPLETED,
  }[classification];
  const hasTimedOut = error.code === status.DEADLINE_EXCEEDED;
  const fallbackMessage = (hasTimedOut && timeoutMessage) || messageForClass;
  const message = SAFE_SIDECAR_ERROR_MESSAGES[code] ?? fallbackMessage;
  const retryable = classification !== 'terminal_actionable';
  return new SidecarCommandError(message, { code, retryable, classification });
}
