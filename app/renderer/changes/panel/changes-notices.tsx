/*
 * Provides the messages for a list that has nothing to show or that is incomplete. The first
 * replaces the list, and the second puts error banners above whatever could be read.
 */
import { EmptyState, ErrorBanner, PanelSkeleton } from '../../kit';
import type { CheckoutState } from './checkout-states';

/** Explains why the list is empty: the changes are still loading, couldn't be loaded, or don't exist. */
export function EmptyChangesList({
  state,
  hasOpenChat,
}: {
  state?: CheckoutState;
  hasOpenChat: boolean;
}) {
  // Without a state both values are undefined, so the code falls through to "No changes yet".
  const { uncommitted, committed } = state ?? {};
  // One unfinished read is enough to keep the skeleton, even if the other has already failed.
  if (uncommitted?.status === 'loading' || committed?.status === 'loading') {
    return <PanelSkeleton label="Loading changes" variant="list" count={5} />;
  }
  // The local error wins if both reads failed.
  const failed = uncommitted?.error === undefined ? committed : uncommitted;
  if (failed?.error !== undefined) {
    return (
      <EmptyState
        kind="generic-error"
        title={`Couldn't load ${failed === uncommitted ? 'local' : 'committed'} changes`}
        description={failed.error}
      />
    );
  }
  return (
    <EmptyState
      kind="files"
      title="No changes yet"
      description={
        hasOpenChat
          ? 'Uncommitted work, committed changes, and pull requests linked to this chat will appear here.'
          : 'Open a chat to see its linked pull requests.'
      }
    />
  );
}

/** Shows errors for the changes that could not be read. */
export function ChangesLoadErrors({ state: { uncommitted, committed } }: { state: CheckoutState }) {
  const local = uncommitted.status === 'error' ? uncommitted.error : null;
  // If both reads fail with the same text, only the local banner appears, so the message isn't
  // repeated.
  const ofBranch = committed.status === 'error' ? committed.error : null;
  return (
    <>
      {ofBranch !== null && ofBranch !== local && (
        <ErrorBanner title="Couldn't load committed changes" description={ofBranch} />
      )}
      {local !== null && <ErrorBanner title="Couldn't load local changes" description={local} />}
    </>
  );
}
