import { isNoResponseError } from '../../services/cloud/errors/failure-text';
import { isRuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import {
  type ChatErrorClassification,
  classifySubmissionError,
  type SubmissionFailure,
} from '../../services/cloud/errors/submission-failure';

interface SubmissionErrorFlags {
  /** Whether the prompt was never sent, so that its text has to return to the composer. */
  composerShouldRestore?: boolean;
  /** Whether the prompt may still arrive, because it is being retried. */
  resolutionInProgress?: boolean;
  cause?: unknown;
}

/** The error for a prompt that was not accepted, with a message for the user. */
export class SubmissionError extends Error {
  readonly code: string;
  readonly retryable: boolean;
  readonly classification: ChatErrorClassification;
  readonly composerShouldRestore: boolean;
  readonly resolutionInProgress: boolean;

  constructor(failure: SubmissionFailure, flags: SubmissionErrorFlags = {}) {
    super(failure.message, { cause: flags.cause });
    this.code = failure.code;
    this.retryable = failure.retryable;
    this.classification = failure.classification;
    this.composerShouldRestore = flags.composerShouldRestore ?? false;
    this.resolutionInProgress = flags.resolutionInProgress ?? false;
  }
}

/** Thrown when the user has stopped a prompt before its turn began. */
export class TurnPreparationCancelledError extends Error {
  override readonly name = 'TurnPreparationCancelledError';
  readonly composerShouldRestore = true;

  constructor() {
    super('Prompt preparation cancelled');
  }
}

export const composerShouldRestore = (error: unknown): boolean =>
  (error instanceof SubmissionError || error instanceof TurnPreparationCancelledError) &&
  error.composerShouldRestore;

/**
 * Describes why a prompt was not accepted. Errors of this window and its agent runtime keep their own message, because
 * it is more precise.
 */
export function createSubmissionFailure(error: unknown, wasSent: boolean): SubmissionFailure {
  if (!wasSent && isNoResponseError(error)) {
    return classifySubmissionError({ classification: 'transient_retryable' });
  }
  const failure = classifySubmissionError(error, wasSent);
  return isRuntimeAdmissionError(error)
    ? { ...failure, message: (error as Error).message }
    : failure;
}

export const assistantErrorText = ({ message }: SubmissionFailure): string =>
  `Sorry, I encountered an error: ${message}`;
