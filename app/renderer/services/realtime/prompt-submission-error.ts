/*
 * Builds the error for a refused prompt from a response whose field types aren't known. A refusal
 * before sending becomes a `RuntimeAdmissionError` with a text chosen by its code. Any other
 * refusal gets a text chosen by its classification, and carries the valid details as extra
 * properties.
 */
import { RuntimeAdmissionError } from '../cloud/errors/runtime-admission-error';
import {
  type ChatErrorClassification,
  parseChatErrorClassification,
} from '../cloud/errors/submission-failure';

/** The main process's response to a prompt that wasn't accepted. */
export interface RefusedSubmission {
  error?: unknown;
  code?: unknown;
  retryable?: unknown;
  classification?: unknown;
  /** Whether the main process refused the prompt before sending it. */
  admissionRejected?: unknown;
}

const ADMISSION_TEXTS: Readonly<Record<string, string>> = {
  runtime_admission_cancelled: 'Prompt stopped before sending.',
  runtime_session_changed: 'The session changed. Review your prompt before sending it again.',
  runtime_configuration_changed: 'The runtime configuration changed. Try sending again.',
};
const CONNECTION_UNCONFIRMED = 'Vostrel could not confirm the connection. Try sending again.';

function getMessage(classification: ChatErrorClassification | undefined): string {
  switch (classification) {
    case 'submission_ambiguous':
      return 'The prompt submission outcome is not yet known.';
    case 'transient_retryable':
      return 'The service is temporarily unavailable.';
    default:
      return 'The prompt could not be sent.';
  }
}

/** Creates the error for a prompt that wasn't accepted, with a message for the user. */
export function promptSubmissionError(result: RefusedSubmission): Error {
  const code = typeof result.code === 'string' && result.code ? result.code : undefined;
  // Keeps `false` as a real answer; only values of other types count as missing. That is why the
  // check below compares with `undefined`.
  const retryable = typeof result.retryable === 'boolean' ? result.retryable : undefined;
  if (result.admissionRejected) {
    // The own-key check keeps a code such as 'constructor' from finding an inherited function. An
    // unknown code gets the general text but is still passed on.
    const text = code && Object.hasOwn(ADMISSION_TEXTS, code) ? ADMISSION_TEXTS[code] : undefined;
    return new RuntimeAdmissionError(text ?? CONNECTION_UNCONFIRMED, retryable, code);
  }
  const classification = parseChatErrorClassification(result.classification);
  const details = {
    ...(code && { code }),
    ...(retryable !== undefined && { retryable }),
    ...(classification && { classification }),
  };
  return Object.assign(new Error(getMessage(classification)), details);
}
