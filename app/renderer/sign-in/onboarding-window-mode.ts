import { useEffect } from 'react';
import { getWindowApi } from '../services/platform/main-process';

let mountedScreens = 0;
let switchOff: ReturnType<typeof setTimeout> | undefined;

const setOnboardingMode = (enabled: boolean) => {
  // Ignores errors, because the window then only keeps its current size.
  getWindowApi()
    ?.setOnboardingMode(enabled)
    .catch(() => {});
};

/** Keeps the window small while the login page, or another page that precedes the application, is shown. */
export function useOnboardingWindowMode(): void {
  useEffect(() => {
    if (!getWindowApi()?.setOnboardingMode) return;
    clearTimeout(switchOff);
    mountedScreens++;
    if (mountedScreens === 1) setOnboardingMode(true);
    return () => {
      mountedScreens = Math.max(mountedScreens - 1, 0);
      if (mountedScreens > 0) return;
      // Waits, because another of these pages may be shown right after this one.
      switchOff = setTimeout(() => {
        if (mountedScreens === 0) setOnboardingMode(false);
      });
    };
  }, []);
}
