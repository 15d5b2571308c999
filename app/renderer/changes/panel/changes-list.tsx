/*
 * Renders the list view of the changes panel. It filters the pull requests once and then hands out
 * the matches: to the checkout they belong to, to a group for those without a checkout, or to a
 * merged group. The labels of the checkouts choose between two layouts, a flat one for a checkout
 * without a label and one section per worktree otherwise. The component keeps no state of its own:
 * search text and selection go back to the parent through callbacks.
 */
import { useRef } from 'react';
import { ErrorBanner, RailListSection, SearchInput } from '../../kit';
import {
  isMerged,
  type LinkedPullRequest,
  linkedPullRequestKey,
  searchPullRequests,
} from '../pull-requests/linked-pull-requests';
import { PullRequestChangeRow } from '../pull-requests/pull-request-row';
import { useVerticalOverflow } from '../pull-requests/use-vertical-overflow';
import { ChangesLoadErrors } from './changes-notices';
import { LocalChangesSections, WorktreeChangesSection } from './checkout-section';
import {
  type CheckoutState,
  getPullRequestsOfCheckout,
  getPullRequestsWithoutCheckout,
} from './checkout-states';

interface ChangesListProps {
  states: readonly CheckoutState[];
  pullRequests: readonly LinkedPullRequest[];
  /** Explains why the pull requests may be out of date. */
  warning: string | null;
  /** The text that the user has entered to search the pull requests. */
  searched: string;
  onSearch(text: string): void;
  /**
   * Receives the key of a change or of a pull request, since sections and rows share this
   * callback.
   */
  onSelect(key: string): void;
}

/** Lists everything that the chat has changed, and its pull requests. */
export function ChangesList(props: ChangesListProps) {
  const { states, pullRequests, warning, searched, onSearch, onSelect } = props;
  const surface = useRef<HTMLDivElement>(null);
  const rows = useRef<HTMLDivElement>(null);
  const isLong = useVerticalOverflow(surface, rows);
  const matchingPullRequests = searchPullRequests(pullRequests, searched);
  // Text of only spaces doesn't count as a search, so the local changes stay visible while
  // `searched` is "  ".
  const isSearching = searched.trim() !== '';

  const renderRows = (entries: readonly LinkedPullRequest[]) =>
    entries.map((entry) => {
      const key = linkedPullRequestKey(entry);
      return <PullRequestChangeRow key={key} pullRequest={entry} onSelect={() => onSelect(key)} />;
    });
  // Also true for an empty array, which is why `states[0]` is checked before its load errors are
  // rendered.
  const isSingle = states.every(({ label }) => label === null);
  // Stays empty in the worktree layout, where these rows appear inside the checkout's section and
  // would otherwise be listed twice.
  const ownPullRequests = isSingle
    ? states.flatMap((state) => getPullRequestsOfCheckout(state, matchingPullRequests))
    : [];
  const otherPullRequests = getPullRequestsWithoutCheckout(states, matchingPullRequests);
  const isUnmerged = (entry: LinkedPullRequest) => !isMerged(entry);
  // With one unlabelled checkout that owns open #7 and merged #8, and a merged #9 without a
  // checkout, the first group gets #7, the second nothing and the last #8 and #9. In the worktree
  // layout, a checkout's merged pull requests stay in its own section.
  const sections: [string, LinkedPullRequest[]][] = [
    ['Pull requests', ownPullRequests.filter(isUnmerged)],
    ['Other pull requests', otherPullRequests.filter(isUnmerged)],
    ['Merged pull requests', [...ownPullRequests, ...otherPullRequests].filter(isMerged)],
  ];
  return (
    <>
      {warning && (
        <ErrorBanner
          tone="warning"
          title="Pull request status may be out of date"
          description={warning}
        />
      )}
      {pullRequests.length > 0 && (isLong || isSearching) && (
        <SearchInput
          aria-label="Search pull requests"
          placeholder="Search"
          value={searched}
          onChange={({ target }) => onSearch(target.value)}
        />
      )}
      <div ref={surface} className="changes__list">
        <div ref={rows}>
          {isSingle && states[0] && <ChangesLoadErrors state={states[0]} />}
          {states.map((state) => {
            const checkoutPullRequests = getPullRequestsOfCheckout(state, matchingPullRequests);
            // The search covers pull requests only, so the local changes disappear while it is
            // active.
            if (isSingle) {
              return (
                !isSearching && (
                  <LocalChangesSections key={state.id} state={state} onSelect={onSelect} />
                )
              );
            }
            if (isSearching && checkoutPullRequests.length === 0) return null;
            return (
              <WorktreeChangesSection
                key={state.id}
                state={state}
                pullRequestsOnly={isSearching}
                pullRequestRows={renderRows(checkoutPullRequests)}
                onSelect={onSelect}
              />
            );
          })}
          {sections.map(
            ([label, entries]) =>
              entries.length > 0 && (
                <RailListSection key={label} label={label} count={entries.length}>
                  {renderRows(entries)}
                </RailListSection>
              ),
          )}
          {isSearching && matchingPullRequests.length === 0 && (
            <p className="changes__note">No matching pull requests.</p>
          )}
        </div>
      </div>
    </>
  );
}
