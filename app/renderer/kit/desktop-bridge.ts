import type { DesktopBridge } from '../../bridge/desktop-bridge';

type KitBridge = Partial<Pick<DesktopBridge, 'platform' | 'setThemeSource' | 'window'>>;

/** What the kit uses of the desktop. A page outside the application has no bridge. */
export function desktopBridge(): KitBridge | undefined {
  return (window as { DesktopBridge?: KitBridge }).DesktopBridge;
}
