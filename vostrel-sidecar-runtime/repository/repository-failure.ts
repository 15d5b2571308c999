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

export type MergeBlock =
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

/** What is known of the checks of a commit. */
export type CiObservation =
  | { availability: 'unsupported'; reason: 'ci_not_supported'; head_sha: string }
  | ({ availability: 'supported' } & Pick<
      CiSnapshot,
      'head_sha' | 'checked_at' | 'required' | 'overall'
    >);

export interface RepositoryFailureDetail {
  /**
   * "unknown" when a write may have taken effect: whoever wants to repeat it reads the provider's state
   * first. Without it nothing has begun.
   */
  outcome?: 'not_started' | 'unknown';
  reason?: MergeBlock;
  /** The same request may succeed later. */
  retryable?: true;
  /** The pull request's head, where another was expected. */
  observed_head?: string;
  ci?: CiObservation;
}

/** How all that speaks to a host of repositories fails. */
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

/** The provider refused before it did anything. */
export const isRefusal = (error: unknown): error is RepositoryFailure =>
  error instanceof RepositoryFailure && error.detail.outcome === 'not_started';
