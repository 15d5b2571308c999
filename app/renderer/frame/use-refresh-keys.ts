import { useEffect, useState } from 'react';
import { createThrottle } from '../../../base/common/throttle';

/** The functions that reload the lists of the sidebar and of collaborators. */
export interface ListRefresher {
  invalidateSidebar(): void;
  refreshCollaborators(): void;
  /** Reloads both lists. */
  accessChanged(): void;
}

/** The minimum interval between two refreshes of the sidebar. */
const MIN_INTERVAL_MS = 100;

/**
 * Returns functions that reload the sidebar and the list of collaborators. Each list has a key, and is loaded again
 * when its key changes.
 */
export function useRefreshSidebarAndCollaborators(): ListRefresher & {
  sidebarRefreshKey: number;
  collaboratorRefreshKey: number;
} {
  const [sidebarKey, setSidebarKey] = useState(0);
  const [collaboratorKey, setCollaboratorKey] = useState(0);
  const [throttle] = useState(() =>
    createThrottle(MIN_INTERVAL_MS, () => setSidebarKey((key) => key + 1)),
  );
  useEffect(() => throttle.stop, [throttle]);
  const [requests] = useState(() => {
    const refreshCollaborators = () => setCollaboratorKey((key) => key + 1);
    return {
      invalidateSidebar: throttle.ask,
      refreshCollaborators,
      accessChanged() {
        throttle.ask();
        refreshCollaborators();
      },
    };
  });
  return { sidebarRefreshKey: sidebarKey, collaboratorRefreshKey: collaboratorKey, ...requests };
}
