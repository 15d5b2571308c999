/*
 * Defines errors with a stable code and converts whatever a method throws into the error form of
 * gRPC. The code travels as the message, the details and a metadata entry, next to the class of
 * the failure and whether a retry makes sense.
 */
import { Metadata, type ServiceError, status } from '@grpc/grpc-js';

type FailureStatus = Lowercase<keyof typeof status>;
type FailureClass = 'transient_retryable' | 'submission_ambiguous' | 'terminal_actionable';

/**
 * An error with a code for which the desktop has a message. For all other errors, the desktop shows only a general
 * message.
 */
export class RuntimeFailure extends Error {
  override name = 'RuntimeFailure';
  constructor(
    readonly status: FailureStatus,
    readonly code: string,
    readonly classification: FailureClass = 'terminal_actionable',
  ) {
    super(code);
  }
}

export function toServiceError(error: unknown): ServiceError {
  // Other errors get a fixed code, so their own messages don't reach the caller.
  const failure =
    error instanceof RuntimeFailure
      ? error
      : new RuntimeFailure('internal', 'sidecar_internal_error');
  const metadata = new Metadata();
  metadata.set('vostrel-error-code', failure.code);
  metadata.set('vostrel-error-class', failure.classification);
  metadata.set('vostrel-retryable', String(failure.classification !== 'terminal_actionable'));
  // For example, `failed_precondition` becomes `FAILED_PRECONDITION`, which gRPC numbers 9.
  const code = status[failure.status.toUpperCase() as keyof typeof status];
  return Object.assign(new Error(failure.code), { code, details: failure.code, metadata });
}

export function isServiceError(error: unknown): error is ServiceError {
  return error instanceof Error && 'metadata' in error && 'details' in error;
}
