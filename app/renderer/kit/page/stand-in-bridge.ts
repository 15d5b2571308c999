/*
 * Puts a small bridge object on `window` as a side effect of being imported. It must therefore run
 * before any code that reads `window.DesktopBridge`.
 */
import type { DesktopBridge } from '../../../bridge/desktop-bridge';

type WindowFamily = Pick<DesktopBridge['window'], 'close' | 'minimize' | 'isFocused'> &
  Pick<DesktopBridge['window'], 'toggleMaximize' | 'onFocusChanged'>;

/** Stands in for a macOS desktop, so that the page shows what only macOS draws. */
const windowFamily: WindowFamily = {
  close: async () => {},
  minimize: async () => {},
  // Resolves to true on every call, without changing the window.
  toggleMaximize: async () => true,
  isFocused: async () => document.hasFocus(),
  onFocusChanged(listener) {
    const focus = () => listener(true);
    const blur = () => listener(false);
    window.addEventListener('focus', focus);
    window.addEventListener('blur', blur);
    // Removal needs the same two function objects that were added, so each subscription keeps its
    // own pair.
    return () => {
      window.removeEventListener('focus', focus);
      window.removeEventListener('blur', blur);
    };
  },
};

Object.assign(window, { DesktopBridge: { platform: 'darwin', window: windowFamily } });
