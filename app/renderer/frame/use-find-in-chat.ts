import { useState } from 'react';
import type { FindBarProps, FindViewport } from '../conversation/find/find-viewport';
import { createSnapshotStore } from '../services/snapshot-store';

/** Used in place of a project ID for chats that don't belong to a project. */
const WITHOUT_PROJECT = '';

/** Manages the find bar, which closes when the user goes to another project. */
export function useFindInChat(selectedProjectId: string | null) {
  const projectId = selectedProjectId ?? WITHOUT_PROJECT;
  const [viewportChannel] = useState(() => createSnapshotStore<FindViewport | null>(null));
  const [openIn, setOpenIn] = useState<string | null>(null);
  const [openingCount, setOpeningCount] = useState(0);
  if (openIn !== null && openIn !== projectId) setOpenIn(null);
  const findBarProps: Omit<FindBarProps, 'viewport'> = {
    isOpen: openIn === projectId,
    focusRequestKey: openingCount,
    onClose: () => setOpenIn(null),
  };
  /** Opens the find bar, or moves the focus to it if it is already open. */
  const openFindBar = () => {
    setOpenIn(projectId);
    setOpeningCount((count) => count + 1);
  };
  return { viewportChannel, findBarProps, openFindBar };
}
