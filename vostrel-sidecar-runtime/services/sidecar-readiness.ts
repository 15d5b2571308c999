export const SIDECAR_READINESS_UNAVAILABLE_CODE = 'origin_runtime_unavailable';
export const SIDECAR_AUTH_REQUIRED_CODE = 'auth_required';

/** The runtime that an operation needs is not there for now. */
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

/** A code by which the runtime says that it did not take the call. */
export const isRuntimeRefusal = (code: string): boolean => /^(?:origin_)?runtime_/.test(code);

const CLASSIFICATIONS = [
  'transient_retryable',
  'submission_ambiguous',
  'terminal_actionable',
] as const;

/** Whether the same call may succeed later, may have succeeded unheard, or needs something else. */
export type SubmissionErrorClassification = (typeof CLASSIFICATIONS)[number];

export const isClassification = (value: unknown): value is SubmissionErrorClassification =>
  CLASSIFICATIONS.some((known) => known === value);
