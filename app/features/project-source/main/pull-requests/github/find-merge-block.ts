import type { MergeRefusalReason } from 'vostrel-sidecar-runtime/repository/repository-failure';
import { isRecord } from '../../../../../../base/common/is-record';

export const BLOCK_FIELDS = 'state,isDraft,mergeStateStatus,reviewDecision,statusCheckRollup';

const HAS_FAILED = ['FAILURE', 'ERROR', 'CANCELLED', 'TIMED_OUT', 'ACTION_REQUIRED', 'STALE'];

function findCheckBlock(statusChecks: unknown): MergeRefusalReason | null {
  const checks = Array.isArray(statusChecks) ? statusChecks.filter(isRecord) : [];
  const results = checks.map(({ conclusion, state }) => String(conclusion || state || 'PENDING'));
  if (results.some((result) => HAS_FAILED.includes(result))) return 'checks_failed';
  if (results.some((result) => /PENDING|EXPECTED/.test(result))) return 'checks_pending';
  return null;
}

/** Returns why GitHub has refused a merge, or null if the output of `gh` doesn't show the reason. */
export function findReasonForRefusedMerge(
  pullRequest: unknown,
  ghErrorOutput: string,
): MergeRefusalReason | null {
  if (/squash merges? (?:are|is) not allowed/i.test(ghErrorOutput)) return 'squash_not_allowed';
  if (!isRecord(pullRequest)) return null;
  if (pullRequest.state === 'CLOSED') return 'closed';
  if (pullRequest.state !== 'OPEN') return null;
  const { isDraft, mergeStateStatus, reviewDecision, statusCheckRollup } = pullRequest;
  if (isDraft === true) return 'draft';
  if (mergeStateStatus === 'DIRTY') return 'conflicts';
  if (mergeStateStatus === 'BEHIND') return 'branch_behind';
  if (mergeStateStatus !== 'BLOCKED') return null;
  // Missing reviews are reported before failed status checks, because some status checks aren't required for a merge.
  if (reviewDecision === 'REVIEW_REQUIRED' || reviewDecision === 'CHANGES_REQUESTED') {
    return 'review_required';
  }
  return findCheckBlock(statusCheckRollup) ?? 'policy_unverifiable';
}
