import type { ChatErrorClassification } from './submission-failure';

const KIND = 'runtime_admission_unavailable';

/** The error for a prompt that wasn't sent, because the agent runtime can't accept it now. */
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

/** Recognizes the error by a property, because errors from other processes arrive without their class. */
export const isRuntimeAdmissionError = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && 'kind' in value && value.kind === KIND;
