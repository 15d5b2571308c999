/*
 * Turns the reason for refusing a merge into a MERGE_BLOCKED error with a sentence for the user.
 * The reason selects the sentence from a table and is also kept in the error's detail, so code can
 * act on it without parsing the text.
 */
import { type MergeRefusalReason, RepositoryFailure } from '../repository-failure';

const ON_GITHUB = 'Merge this pull request on GitHub.';

/** The messages that say why a pull request can't be merged, and what to do about it. */
const SENTENCES: Partial<Record<MergeRefusalReason, string>> = {
  closed: 'This pull request is no longer open.',
  draft: 'This pull request is a draft. Mark it as ready for review on GitHub first.',
  conflicts: 'This branch has conflicts with the base branch. Resolve them first.',
  merge_queue_required: `The base branch requires a merge queue. ${ON_GITHUB}`,
  bypass_unprovable: `Vostrel can’t tell whether this merge would bypass rules of the base branch. ${ON_GITHUB}`,
  squash_not_allowed: `This repository does not allow squash merges. ${ON_GITHUB}`,
  auto_merge_enabled:
    'GitHub will merge this pull request automatically once its requirements are met.',
  mergeability_pending:
    'GitHub is still checking whether this pull request can be merged. Try again soon.',
  branch_behind: 'This branch is behind the base branch. Merge the base branch into it first.',
  required_checks_missing: 'Required checks have not run yet.',
  checks_failed: 'Required checks have failed.',
  checks_pending: 'Required checks are still running.',
  review_required: 'GitHub requires a review of this pull request first.',
};

/**
 * The table is partial, so a reason without an entry compiles and gets the general sentence. For
 * 'mergeability_pending' the detail is `{ reason, retryable: true }`; for 'draft' it is only `{
 * reason }`, because spreading `false` adds nothing.
 */
export const createMergeBlockedFailure = (reason: MergeRefusalReason): RepositoryFailure =>
  new RepositoryFailure(
    'MERGE_BLOCKED',
    SENTENCES[reason] ?? `Vostrel can’t tell what GitHub requires for this merge. ${ON_GITHUB}`,
    { reason, ...(reason === 'mergeability_pending' && { retryable: true }) },
  );
