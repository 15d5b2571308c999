import { useState, useSyncExternalStore } from 'react';
import type { FindBarProps, FindViewport } from '../regions';
import { createSnapshotStore } from '../services/snapshot-store';

/** A shared chat may be all that somebody has. */
const NO_PROJECT = '';

/** The find bar belongs to the project that it was opened in. */
export function useFindInChat(selectedProjectId: string | null) {
  const projectId = selectedProjectId ?? NO_PROJECT;
  const [viewportChannel] = useState(() => createSnapshotStore<FindViewport | null>(null));
  const viewport = useSyncExternalStore(viewportChannel.subscribe, viewportChannel.getSnapshot);
  const [openIn, setOpenIn] = useState<string | null>(null);
  if (openIn !== null && openIn !== projectId) setOpenIn(null);
  const findBarProps: FindBarProps = {
    isOpen: openIn === projectId,
    onClose: () => setOpenIn(null),
    viewport,
  };
  return { viewportChannel, findBarProps, openFindBar: () => setOpenIn(projectId) };
}
