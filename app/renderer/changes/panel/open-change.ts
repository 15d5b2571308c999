import {
  type LinkedPullRequest,
  linkedPullRequestKey,
} from '../pull-requests/linked-pull-requests';
import {
  autoSelectedChangeKey,
  type CheckoutState,
  detailsOf,
  isLoading as isCheckoutLoading,
} from './checkout-states';

interface KnownChanges {
  states: readonly CheckoutState[];
  pullRequests: readonly LinkedPullRequest[];
  /** Whether the chat may have more pull requests than these. */
  hasWarning: boolean;
  /** Whether the chat has been loaded. Before that, no change counts as removed. */
  isLoaded: boolean;
  /** Whether the list has been visible. It stays visible while it is read again. */
  isListed: boolean;
}

interface OpenChange {
  /** The key of a change, the URL of a pull request, or null for the list. */
  key: string | null;
  /** The checkout that contains the change. */
  state?: CheckoutState;
  pullRequest?: LinkedPullRequest;
  /** Whether the change or the list is still being read. */
  isAwaited: boolean;
  /** Whether there is no list to return to. */
  isOnlyOne: boolean;
}

/** Determines which change of a chat is shown. `opened` is the one that the user has opened, if any. */
export function openChange(
  opened: string | null,
  { states, pullRequests, hasWarning, isLoaded, isListed }: KnownChanges,
): OpenChange {
  const only = hasWarning ? null : autoSelectedChangeKey(states, pullRequests);
  const find = (key: string | null) => ({
    state: states.find((state) => {
      const { uncommitted, committed } = detailsOf(state);
      return key === uncommitted?.key || key === committed?.key;
    }),
    pullRequest: pullRequests.find(
      (entry) => key === linkedPullRequestKey(entry) || key === entry.linkedUrl,
    ),
  });
  const { state, pullRequest } = find(opened);
  const isLoading = states.some(({ uncommitted }) => uncommitted.status === 'loading');
  // An open change disappears, for example, when it is committed. Otherwise it stays open.
  const hasGone = !state && !pullRequest && !isLoading && isLoaded;
  const key = (hasGone ? null : opened) ?? only;
  const found = find(key);
  const shownKey = found.pullRequest ? linkedPullRequestKey(found.pullRequest) : key;
  // While other changes may still arrive, the first one would look like the only one.
  const isListAwaited = !isListed && states.length === 1 && states.some(isCheckoutLoading);
  const isAwaited = key === null ? isListAwaited : isLoading;
  return { key, ...found, isAwaited, isOnlyOne: shownKey === only };
}
