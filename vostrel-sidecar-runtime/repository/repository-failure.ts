import type { CiSnapshot } from './github/checks';

export type RepositoryFailureCode =
  | 'ACCESS_DENIED'
  | 'AUTHENTICATION_REQUIRED'
  | 'CONNECTION_REQUIRED'
  | 'EXECUTION_UNAVAILABLE'
  | 'HEAD_CHANGED'
  | 'INVALID_ARGUMENT'
  | 'MERGE_BLOCKED'
  | 'NOT_SUPPORTED'
  | 'OUTCOME_UNKNOWN'
  | 'RATE_LIMITED'
  | 'REMOTE_MISMATCH'
  | 'REPOSITORY_UNAVAILABLE'
  | 'SERVICE_UNAVAILABLE';

export type MergeRefusalReason =
  | 'closed'
  | 'draft'
  | 'conflicts'
  | 'policy_unverifiable'
  | 'merge_queue_required'
  | 'bypass_unprovable'
  | 'squash_not_allowed'
  | 'auto_merge_enabled'
  | 'mergeability_pending'
  | 'branch_behind'
  | 'ci_condition_unmet'
  | 'required_checks_missing'
  | 'checks_failed'
  | 'checks_pending'
  | 'review_required'
  | 'provider_rejected';

export type CiObservation =
  | { availability: 'unsupported'; reason: 'ci_not_supported'; head_sha: string }
  | ({ availability: 'supported' } & Pick<
      CiSnapshot,
      'head_sha' | 'checked_at' | 'required' | 'overall'
    >);

export interface RepositoryFailureDetail {
  /**
   * Whether a failed write has changed nothing ("not_started") or may have taken effect ("unknown"). If it is unknown,
   * read the current state before you repeat the write. Undefined if the operation failed before any write.
   */
  outcome?: 'not_started' | 'unknown';
  reason?: MergeRefusalReason;
  /** Whether the same request may succeed later. */
  retryable?: true;
  /** The pull request's actual head commit, if it isn't the expected one. */
  observed_head?: string;
  ci?: CiObservation;
}

/** The error of an operation on a repository or on its git host. */
export class RepositoryFailure extends Error {
  override readonly name = 'RepositoryFailure';

  constructor(
    readonly code: RepositoryFailureCode,
    message: string,
    readonly detail: RepositoryFailureDetail = {},
  ) {
    super(message);
  }
}

export const unknownWrite = () =>
  new RepositoryFailure(
    'OUTCOME_UNKNOWN',
    'The provider outcome is unknown. Reconcile before retrying.',
    { outcome: 'unknown' },
  );

/** Returns whether the error means that an operation was refused before it changed anything. */
export const isOperationRefusedError = (error: unknown): error is RepositoryFailure =>
  error instanceof RepositoryFailure && error.detail.outcome === 'not_started';
