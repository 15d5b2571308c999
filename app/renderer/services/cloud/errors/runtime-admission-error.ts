import type { ChatErrorClassification } from './submission-failure';

const KIND = 'runtime_admission_unavailable';

/** The agent runtime cannot take a prompt now; nothing was sent. */
export class RuntimeAdmissionError extends Error {
  override readonly name = 'RuntimeAdmissionError';
  readonly kind = KIND;
  readonly classification: ChatErrorClassification;

  constructor(
    message: string,
    readonly retryable = true,
    readonly code = 'runtime_unavailable',
  ) {
    super(message);
    this.classification = retryable ? 'transient_retryable' : 'terminal_actionable';
  }
}

/** Holds for copies too, which have lost their class. */
export const isRuntimeAdmissionError = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && 'kind' in value && value.kind === KIND;
