import { useState } from 'react';
import type { FindBarProps, FindViewport } from '../conversation/find/find-viewport';
import { createSnapshotStore } from '../services/snapshot-store';

/** A shared chat may be all that somebody has. */
const NO_PROJECT = '';

/** The find bar belongs to the project that it was opened in. */
export function useFindInChat(selectedProjectId: string | null) {
  const projectId = selectedProjectId ?? NO_PROJECT;
  const [viewportChannel] = useState(() => createSnapshotStore<FindViewport | null>(null));
  const [openIn, setOpenIn] = useState<string | null>(null);
  if (openIn !== null && openIn !== projectId) setOpenIn(null);
  const findBarProps: Omit<FindBarProps, 'viewport'> = {
    isOpen: openIn === projectId,
    onClose: () => setOpenIn(null),
  };
  return { viewportChannel, findBarProps, openFindBar: () => setOpenIn(projectId) };
}
