import { useState } from 'react';
import type { FindBarProps, FindViewport } from '../conversation/find/find-viewport';
import { createSnapshotStore } from '../services/snapshot-store';

/** Stands for the project ID of chats without a project, such as a chat that was shared without its project. */
const WITHOUT_PROJECT = '';

/** Manages the find bar, which closes when the user goes to another project. */
export function useFindInChat(selectedProjectId: string | null) {
  const projectId = selectedProjectId ?? WITHOUT_PROJECT;
  const [viewportChannel] = useState(() => createSnapshotStore<FindViewport | null>(null));
  const [openIn, setOpenIn] = useState<string | null>(null);
  if (openIn !== null && openIn !== projectId) setOpenIn(null);
  const findBarProps: Omit<FindBarProps, 'viewport'> = {
    isOpen: openIn === projectId,
    onClose: () => setOpenIn(null),
  };
  return { viewportChannel, findBarProps, openFindBar: () => setOpenIn(projectId) };
}
