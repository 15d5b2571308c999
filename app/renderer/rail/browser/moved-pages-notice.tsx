/*
 * Shows a sign-in hint while the workspace reports moved pages, until the user dismisses it.
 */
import { useSyncExternalStore } from 'react';
import { ErrorBanner } from '../../kit';
import { createSnapshotStore } from '../../services/snapshot-store';
import { useSidePanelBrowser } from '../panel-tabs-context';

/**
 * Lives outside the component, so a dismissal holds for all chats and survives unmounting, until
 * the window's code is loaded again.
 */
const isDismissed = createSnapshotStore(false);

export function SignInAgainNotice() {
  const { view } = useSidePanelBrowser();
  const isHidden = useSyncExternalStore(isDismissed.subscribe, isDismissed.getSnapshot);
  if (isHidden || !view.workspace?.hasMovedPages) return null;
  return (
    <ErrorBanner
      tone="info"
      title="This chat moved to a new folder with its own browser data. You may have to sign in again."
      onDismiss={() => isDismissed.publish(true)}
    />
  );
}
