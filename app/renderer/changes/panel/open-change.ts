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
  /** The chat may have more pull requests than these. */
  hasWarning: boolean;
  /** Until the chat itself is loaded, nothing has gone. */
  isLoaded: boolean;
  /** The list was on screen: it stays there while it is read anew. */
  isListed: boolean;
}

interface OpenChange {
  /** The key of a change, or the address of a pull request; null for the list. */
  key: string | null;
  /** The checkout to which the change belongs. */
  state?: CheckoutState;
  pullRequest?: LinkedPullRequest;
  /** It may still come. */
  isAwaited: boolean;
  /** There is no list to go back to. */
  isOnlyOne: boolean;
}

/** Which change of a chat is open, after the user has opened one or none. */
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
  // What was open can go, with a commit for one. Else who reads it goes on reading.
  const hasGone = !state && !pullRequest && !isLoading && isLoaded;
  const key = (hasGone ? null : opened) ?? only;
  const found = find(key);
  const shownKey = found.pullRequest ? linkedPullRequestKey(found.pullRequest) : key;
  // The first of several changes would show as the only one.
  const isListAwaited = !isListed && states.length === 1 && states.some(isCheckoutLoading);
  const isAwaited = key === null ? isListAwaited : isLoading;
  return { key, ...found, isAwaited, isOnlyOne: shownKey === only };
}
