import { isUnanswered } from '../../services/cloud/errors/failure-text';
import { isRuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import {
  type ChatErrorClassification,
  classifySubmissionError,
  type SubmissionFailure,
} from '../../services/cloud/errors/submission-failure';

interface SubmissionErrorFlags {
  /** Nothing left this window: the text belongs into its field again. */
  composerShouldRestore?: boolean;
  /** Somebody else is finding out about this very prompt, and will tell. */
  resolutionInProgress?: boolean;
  cause?: unknown;
}

/** A prompt that was not accepted, with the sentence for the user. */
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

/** The user stopped a turn before its prompt had left. */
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

/** A refusal of this window or its runtime says more than its class does. */
export function readSubmissionFailure(error: unknown, afterDispatch: boolean): SubmissionFailure {
  if (!afterDispatch && isUnanswered(error)) {
    return classifySubmissionError({ classification: 'transient_retryable' });
  }
  const failure = classifySubmissionError(error, afterDispatch);
  return isRuntimeAdmissionError(error)
    ? { ...failure, message: (error as Error).message }
    : failure;
}

export const assistantErrorText = ({ message }: SubmissionFailure): string =>
  `Sorry, I encountered an error: ${message}`;
