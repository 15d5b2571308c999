import type { GitActionView } from '../../../features/project-source/contract/git-actions';

const STATUS_UNAVAILABLE = 'Git status is unavailable.';

/** Creates the view that is shown while the state of a checkout is unknown. `reason` says why it can't be read. */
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
