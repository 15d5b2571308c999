import { useEffect } from 'react';
import { getDesktopWindowApi } from '../services/platform/main-process';

let mountedScreens = 0;
let switchOff: ReturnType<typeof setTimeout> | undefined;

const setOnboardingMode = (enabled: boolean) => {
  // Ignores errors, because a failure has no effect other than that the window keeps its current size.
  getDesktopWindowApi()
    ?.setOnboardingMode(enabled)
    .catch(() => {});
};

/** Keeps the window small while the login page, or another page that precedes the application, is shown. */
export function useOnboardingWindowMode(): void {
  useEffect(() => {
    if (!getDesktopWindowApi()?.setOnboardingMode) return;
    clearTimeout(switchOff);
    mountedScreens++;
    if (mountedScreens === 1) setOnboardingMode(true);
    return () => {
      mountedScreens = Math.max(mountedScreens - 1, 0);
      if (mountedScreens > 0) return;
      // Don't turn off the onboarding mode immediately, because another page that needs it may open right after this
      // one closes.
      switchOff = setTimeout(() => {
        if (mountedScreens === 0) setOnboardingMode(false);
      });
    };
  }, []);
}
