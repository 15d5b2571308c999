export const SIDECAR_READINESS_UNAVAILABLE_CODE = 'origin_runtime_unavailable';
export const SIDECAR_AUTH_REQUIRED_CODE = 'auth_required';

/** The error of an operation that needs the agent runtime while it isn't available. */
export class SidecarReadinessError extends Error {
  override readonly name = 'SidecarReadinessError';

  constructor(
    message: string,
    readonly code: string,
    readonly retryable: boolean,
  ) {
    super(message);
  }
}

export const createSidecarReadinessError = (
  message: string,
  { code = SIDECAR_READINESS_UNAVAILABLE_CODE, retryable = true } = {},
): SidecarReadinessError => new SidecarReadinessError(message, code, retryable);

/** Returns whether the error code means that the runtime didn't accept the call. */
export const hasAgentRuntimeRejectedCall = (errorCode: string): boolean =>
  /^(?:origin_)?runtime_/.test(errorCode);

const CLASSIFICATIONS = [
  'transient_retryable',
  'submission_ambiguous',
  'terminal_actionable',
] as const;

/**
 * What to do after a failed call: repeat it, find out whether it was successful anyway, or let the user solve the
 * problem first.
 */
export type SubmissionErrorClassification = (typeof CLASSIFICATIONS)[number];

export const isSubmissionErrorClassification = (
  value: unknown,
): value is SubmissionErrorClassification =>
  CLASSIFICATIONS.some((classification) => classification === value);
