import type { DesktopShell } from '../../shell';

/** Returns whether an address belongs to the window's interface. Other browsers can't open such an address. */
export const isInterfaceAddress = (
  windows: Pick<DesktopShell['windows'], 'interfaceUrl'>,
  address: string,
): boolean =>
  URL.canParse(address) && new URL(address).origin === new URL(windows.interfaceUrl).origin;
