import { useEffect } from 'react';
import { applicationWindow } from '../services/platform/main-process';

let mountedScreens = 0;
let switchOff: ReturnType<typeof setTimeout> | undefined;

const setOnboardingMode = (enabled: boolean) => {
  // The window then keeps the size it has.
  applicationWindow()
    ?.setOnboardingMode(enabled)
    .catch(() => {});
};

/** Holds the window at its small size as long as any screen before the application is shown. */
export function useOnboardingWindowMode(): void {
  useEffect(() => {
    if (!applicationWindow()?.setOnboardingMode) return;
    clearTimeout(switchOff);
    mountedScreens++;
    if (mountedScreens === 1) setOnboardingMode(true);
    return () => {
      mountedScreens = Math.max(mountedScreens - 1, 0);
      if (mountedScreens > 0) return;
      // The next screen may want the mode too: the window must not jump in between.
      switchOff = setTimeout(() => {
        if (mountedScreens === 0) setOnboardingMode(false);
      });
    };
  }, []);
}
