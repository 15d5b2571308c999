/**
 * The screens' one way to the main process, a door for each thing that it looks after. In an
 * ordinary browser there is no main process, and no door.
 */
type Bridge = NonNullable<Window['DesktopBridge']>;

export const isInApplication = (): boolean => window.DesktopBridge !== undefined;

/** Ends the whole application and starts it anew; an ordinary browser loads the page again. */
export async function restartApplication(): Promise<void> {
  const restart = window.DesktopBridge?.restartApp;
  if (restart) await restart();
  else window.location.reload();
}

export const applicationWindow = () => window.DesktopBridge?.window;

/** The window where it has no frame that would hold its buttons: on macOS. */
export const framelessWindow = () =>
  window.DesktopBridge?.platform === 'darwin' ? applicationWindow() : undefined;

/** What the system draws follows the mode itself, and so the system where the mode does. */
export function setThemeSource(mode: Parameters<Bridge['setThemeSource']>[0]): void {
  // Only a window's frame would keep its look.
  Promise.resolve(window.DesktopBridge?.setThemeSource?.(mode)).catch(() => {});
}
