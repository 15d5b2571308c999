import { EmptyState, ErrorBanner, PanelSkeleton } from '../../kit';
import type { CheckoutState } from './checkout-states';

/**
 * Shown in place of an empty list: says that it is loading, that it could not be loaded, or that there are no changes.
 */
export function EmptyChangesList({ state, isOpen }: { state?: CheckoutState; isOpen: boolean }) {
  const { uncommitted, committed } = state ?? {};
  if (uncommitted?.status === 'loading' || committed?.status === 'loading') {
    return <PanelSkeleton label="Loading changes" variant="list" count={5} />;
  }
  // An empty list may be outdated if the changes could not be read again. In this case, shows the error instead.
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
        isOpen
          ? 'Uncommitted work, committed changes, and pull requests linked to this chat will appear here.'
          : 'Open a chat to see its linked pull requests.'
      }
    />
  );
}

/** Shows errors for the changes that could not be read. */
export function ChangesLoadErrors({ state: { uncommitted, committed } }: { state: CheckoutState }) {
  const local = uncommitted.status === 'error' ? uncommitted.error : null;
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
