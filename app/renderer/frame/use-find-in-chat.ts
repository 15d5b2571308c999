import { useState, useSyncExternalStore } from 'react';
import type { FindBarProps, FindViewport } from '../regions';
import { createSnapshotStore } from '../services/snapshot-store';

/** The find bar belongs to the project that it was opened in. */
export function useFindInChat(projectId: string | null) {
  const [viewportChannel] = useState(() => createSnapshotStore<FindViewport | null>(null));
  const viewport = useSyncExternalStore(viewportChannel.subscribe, viewportChannel.getSnapshot);
  const [openIn, setOpenIn] = useState<string | null>(null);
  if (openIn !== null && openIn !== projectId) setOpenIn(null);
  const findBarProps: FindBarProps = {
    isOpen: openIn !== null && openIn === projectId,
    onClose: () => setOpenIn(null),
    viewport,
  };
  return { viewportChannel, findBarProps, openFindBar: () => setOpenIn(projectId) };
}
