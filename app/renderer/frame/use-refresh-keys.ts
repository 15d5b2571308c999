import { useEffect, useState } from 'react';
import { createThrottle } from '../../../base/common/throttle';

/** However much happens at once, the lists are read again in steps that far apart. */
const STEP_MS = 100;

/** Numbers that grow whenever something may have changed, and the calls that say so. */
export function useRefreshKeys() {
  const [sidebarKey, setSidebarKey] = useState(0);
  const [collaboratorKey, setCollaboratorKey] = useState(0);
  const [steps] = useState(() => createThrottle(STEP_MS, () => setSidebarKey((key) => key + 1)));
  useEffect(() => steps.stop, [steps]);
  const [say] = useState(() => {
    const refreshCollaborators = () => setCollaboratorKey((key) => key + 1);
    return {
      invalidateSidebar: steps.ask,
      refreshCollaborators,
      accessChanged() {
        steps.ask();
        refreshCollaborators();
      },
    };
  });
  return { sidebarKey, collaboratorKey, ...say };
}
