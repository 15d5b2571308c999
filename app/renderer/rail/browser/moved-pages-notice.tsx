import { useSyncExternalStore } from 'react';
import { ErrorBanner } from '../../kit';
import { createSnapshotStore } from '../../services/snapshot-store';
import { useBrowser } from '../panel-tabs-context';

/** Whoever has read it once knows it of all chats. */
const isKnown = createSnapshotStore(false);

/** Says why pages that came along into the chat's new folder ask for a sign-in. */
export function MovedPagesNotice() {
  const { view } = useBrowser();
  const isRead = useSyncExternalStore(isKnown.subscribe, isKnown.getSnapshot);
  if (isRead || !view.workspace?.hasMovedPages) return null;
  return (
    <ErrorBanner
      tone="info"
      title="This chat has a new folder, and a new browser with it. You may have to sign in again."
      onDismiss={() => isKnown.publish(true)}
    />
  );
}
