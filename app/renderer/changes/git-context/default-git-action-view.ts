import type { GitActionView } from '../../../features/project-source/contract/git-actions';

const STATUS_UNAVAILABLE = 'Git status is unavailable.';

/** Shown while nothing is known of a checkout, with what has kept it from being read. */
export function defaultGitActionView(errorCode?: string, reason?: string): GitActionView {
  return {
    freshness: 'fresh',
    isRefreshing: false,
    canRunGitAction: false,
    isReadingPublishState: false,
    isDiscoveringPr: false,
    scopedPrInfo: null,
    git: null,
    publishState: null,
    mergeState: null,
    commitDisabled: true,
    commitDisabledReason: reason || STATUS_UNAVAILABLE,
    pushDisabled: true,
    pushDisabledReason: reason || STATUS_UNAVAILABLE,
    createPrDisabled: true,
    mergePrDisabled: true,
    mergePrDisabledReason: 'No open PR found for this branch.',
    errorCode: errorCode ?? null,
    notARepo: errorCode === 'NOT_A_REPO',
  };
}
