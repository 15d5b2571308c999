import { useEffect, useState } from 'react';
import { inSteps } from '../../../base/common/in-steps';

/** However much happens at once, the lists are read again in steps that far apart. */
const STEP_MS = 100;

/** A number that grows whenever the sidebar's lists may have changed. */
export function useSidebarRefresh() {
  const [refreshKey, setRefreshKey] = useState(0);
  const [steps] = useState(() => inSteps(STEP_MS, () => setRefreshKey((key) => key + 1)));
  useEffect(() => steps.stop, [steps]);
  return { refreshKey, invalidateSidebar: steps.ask };
}
