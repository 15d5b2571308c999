import type { DesktopBridge } from '../bridge/desktop-bridge';

declare global {
  interface Window {
    /** Absent where the interface is opened in an ordinary browser. */
    readonly DesktopBridge?: DesktopBridge;
  }
}
