import type { DesktopBridge } from '../bridge/desktop-bridge';

declare global {
  interface Window {
    /** Missing if the page is opened in an ordinary browser. */
    readonly DesktopBridge?: DesktopBridge;
  }
}
