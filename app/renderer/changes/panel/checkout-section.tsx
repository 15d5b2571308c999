/*
 * Renders the rows for the changes of one checkout, in one of two layouts. A lone checkout gets a
 * separate section for each kind of change, while one of several checkouts gets a single section
 * that also holds its pull request rows and a status row. Both layouts first replace empty changes
 * with null, so a row appears only for changes that can be opened, and selecting it passes that
 * change's key to `onSelect`.
 */
import type { ReactNode } from 'react';
import { Badge, RailListSection } from '../../kit';
import { ChangesStatusRow, CommittedChangesRow, UncommittedChangesRow } from './change-rows';
import {
  type CheckoutState,
  getCheckoutErrors,
  isLoading,
  replaceEmptyChangesWithNull,
} from './checkout-states';

interface SectionProps {
  state: CheckoutState;
  onSelect(key: string): void;
}

/** Shows the changes of a chat that has only one checkout. */
export function LocalChangesSections({ state, onSelect }: SectionProps) {
  const { uncommitted, committed } = replaceEmptyChangesWithNull(state);
  const place = { branch: state.branch, sectionLabel: null };
  return (
    <>
      {uncommitted && (
        <RailListSection label="Uncommitted" count={1}>
          <UncommittedChangesRow
            {...place}
            changes={uncommitted.changes}
            onSelect={() => onSelect(uncommitted.key)}
          />
        </RailListSection>
      )}
      {committed && (
        <RailListSection label="Committed" count={1}>
          <CommittedChangesRow
            {...place}
            changes={committed.changes}
            onSelect={() => onSelect(committed.key)}
          />
        </RailListSection>
      )}
    </>
  );
}

interface WorktreeSectionProps extends SectionProps {
  pullRequestRows: readonly ReactNode[];
  /** Whether the user is searching for pull requests, so that everything else is hidden. */
  pullRequestsOnly: boolean;
}

function CheckoutStatusRow({ state, count }: { state: CheckoutState; count: number }) {
  const errors = getCheckoutErrors(state);
  // Loading comes before errors: if one kind of change has failed while the other is still
  // loading, the error appears only once both have settled.
  if (isLoading(state)) {
    return <ChangesStatusRow kind="loading" title="Loading changes" description={state.branch} />;
  }
  if (errors.length > 0) {
    return (
      <ChangesStatusRow
        kind="error"
        title={count > 0 ? 'Some changes unavailable' : 'Changes unavailable'}
        description={errors.join(' ')}
      />
    );
  }
  // An error is reported even next to other rows, but "No changes" would contradict them.
  if (count > 0) return null;
  return <ChangesStatusRow kind="clean" title="No changes" description={state.branch} />;
}

/** Shows the changes of one checkout if the chat has several checkouts. */
export function WorktreeChangesSection({
  state,
  pullRequestRows,
  pullRequestsOnly,
  onSelect,
}: WorktreeSectionProps) {
  const { uncommitted, committed } = replaceEmptyChangesWithNull(state);
  const { label, branch, isActive } = state;
  // Uncommitted changes, no commits and two pull requests give 1 + 0 + 2 = 3. The status row isn't
  // counted, so a section with only an error shows 0.
  const count = Number(uncommitted !== null) + Number(committed !== null) + pullRequestRows.length;
  const place = { branch, sectionLabel: label };
  // `getCheckoutErrors` returns nothing for a removed worktree, so without this check an empty one
  // would still get a section saying "No changes".
  if (state.isWorktreeRemoved && count === 0) return null;
  if (pullRequestsOnly) {
    return (
      <RailListSection label={label ?? 'Worktree'} count={pullRequestRows.length}>
        {pullRequestRows}
      </RailListSection>
    );
  }
  return (
    <RailListSection
      label={label ?? 'Worktree'}
      count={count}
      trailing={isActive && <Badge>Active</Badge>}
    >
      {uncommitted && (
        <UncommittedChangesRow
          {...place}
          changes={uncommitted.changes}
          onSelect={() => onSelect(uncommitted.key)}
        />
      )}
      {committed && (
        <CommittedChangesRow
          {...place}
          changes={committed.changes}
          onSelect={() => onSelect(committed.key)}
        />
      )}
      {pullRequestRows}
      <CheckoutStatusRow state={state} count={count} />
    </RailListSection>
  );
}
