import {
  type LinkedPullRequest,
  linkedPullRequestKey,
} from '../pull-requests/linked-pull-requests';
import {
  autoSelectedChangeKey,
  type CheckoutState,
  isLoading as isCheckoutLoading,
  replaceEmptyChangesWithNull,
} from './checkout-states';

interface ChangesPanelState {
  states: readonly CheckoutState[];
  pullRequests: readonly LinkedPullRequest[];
  /** Whether the list shows a warning that pull requests may be missing or out of date. */
  hasPullRequestWarning: boolean;
  isChatLoaded: boolean;
  /** Whether the list was visible before. If so, it stays visible while the changes are loaded again. */
  wasListVisible: boolean;
}

interface PanelContent {
  key: string | null;
  state?: CheckoutState;
  pullRequest?: LinkedPullRequest;
  /** Whether the content is still loading, so that a loading indicator is shown instead. */
  isAwaited: boolean;
  /** Whether this is the only change, so that there is no list to return to. */
  isOnlyOne: boolean;
}

/**
 * Determines what the panel shows: a change, a pull request or the list. `openedItemKey` is the key of the item that
 * the user has opened, or null.
 */
export function getChangesPanelContent(
  openedItemKey: string | null,
  { states, pullRequests, hasPullRequestWarning, isChatLoaded, wasListVisible }: ChangesPanelState,
): PanelContent {
  const findItem = (key: string | null) => ({
    state: states.find((state) => {
      const { uncommitted, committed } = replaceEmptyChangesWithNull(state);
      return key === uncommitted?.key || key === committed?.key;
    }),
    pullRequest: pullRequests.find(
      (entry) => key === linkedPullRequestKey(entry) || key === entry.linkedUrl,
    ),
  });
  const isLoading = states.some(({ uncommitted }) => uncommitted.status === 'loading');

  // The opened change may no longer exist, for example because it was committed.
  const openedItem = findItem(openedItemKey);
  const isMissing = !openedItem.state && !openedItem.pullRequest;
  const hasDisappeared = isMissing && !isLoading && isChatLoaded;
  const keyOfOnlyItem = hasPullRequestWarning ? null : autoSelectedChangeKey(states, pullRequests);
  const key = (hasDisappeared ? null : openedItemKey) ?? keyOfOnlyItem;

  const shownItem = findItem(key);
  const shownKey = shownItem.pullRequest ? linkedPullRequestKey(shownItem.pullRequest) : key;
  // While the chat's only checkout is loading, the list of changes isn't shown yet. If there turns out to be only one
  // change, it is opened directly instead.
  const isListAwaited = !wasListVisible && states.length === 1 && states.some(isCheckoutLoading);
  const isAwaited = key === null ? isListAwaited : isLoading;
  return { key, ...shownItem, isAwaited, isOnlyOne: shownKey === keyOfOnlyItem };
}
