/*
 * Provides a window object for the samples page that reports the browser page's real focus, while
 * its close, minimize and maximize actions do nothing.
 */
import type { ControlledWindow } from '../window-controls';

/** Stands in for the application's window. */
export const thisPage: ControlledWindow = {
  close: async () => {},
  minimize: async () => {},
  toggleMaximize: async () => {},
  isFocused: async () => document.hasFocus(),
  onFocusChanged(listener) {
    const focus = () => listener(true);
    const blur = () => listener(false);
    window.addEventListener('focus', focus);
    window.addEventListener('blur', blur);
    // The caller must run this to stop receiving focus changes.
    return () => {
      window.removeEventListener('focus', focus);
      window.removeEventListener('blur', blur);
    };
  },
};
