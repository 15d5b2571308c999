import { useEffect, useState } from 'react';

/** However much happens at once, the lists are read again in steps that far apart. */
const STEP_MS = 100;

/** A number that grows whenever the sidebar's lists may have changed. */
export function useSidebarRefresh() {
  const [refreshKey, setRefreshKey] = useState(0);
  const [refresh] = useState(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    return {
      invalidateSidebar() {
        timer ??= setTimeout(() => {
          timer = undefined;
          setRefreshKey((key) => key + 1);
        }, STEP_MS);
      },
      stop() {
        clearTimeout(timer);
        timer = undefined;
      },
    };
  });
  useEffect(() => refresh.stop, [refresh]);
  return { refreshKey, invalidateSidebar: refresh.invalidateSidebar };
}
