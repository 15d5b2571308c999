import { type MergeBlock, RepositoryFailure } from '../repository-failure';

const ON_GITHUB = 'Merge it on GitHub.';

/** The messages that say why a pull request can't be merged, and what to do about it. */
const SENTENCES: Partial<Record<MergeBlock, string>> = {
  closed: 'This pull request is no longer open.',
  draft: 'This pull request is a draft. Mark it as ready for review on GitHub first.',
  conflicts: 'This branch has conflicts with the base branch. Resolve them first.',
  merge_queue_required: `The base branch takes changes only from its merge queue. ${ON_GITHUB}`,
  bypass_unprovable: `Some accounts may pass over the rules of the base branch, which Vostrel never does. ${ON_GITHUB}`,
  squash_not_allowed: `This repository does not allow squash merges. ${ON_GITHUB}`,
  auto_merge_enabled: 'GitHub merges this pull request by itself once its requirements are met.',
  mergeability_pending: 'GitHub is still finding out whether this can be merged. Try again soon.',
  branch_behind: 'This branch is behind the base branch. Merge the newer commits into it first.',
  required_checks_missing: 'Checks that GitHub requires have not run yet.',
  checks_failed: 'Checks that GitHub requires have failed.',
  checks_pending: 'Checks that GitHub requires are still running.',
  review_required: 'GitHub requires a review of this pull request first.',
};

export const createMergeBlockedFailure = (reason: MergeBlock): RepositoryFailure =>
  new RepositoryFailure(
    'MERGE_BLOCKED',
    SENTENCES[reason] ?? `Vostrel can’t tell what GitHub requires for this merge. ${ON_GITHUB}`,
    { reason, ...(reason === 'mergeability_pending' && { retryable: true }) },
  );
