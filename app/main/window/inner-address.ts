import type { DesktopShell } from '../../shell';

/** The interface's own address means nothing to another browser, and is never handed to one. */
export const isInnerAddress = (
  windows: Pick<DesktopShell['windows'], 'interfaceUrl'>,
  address: string,
): boolean =>
  URL.canParse(address) && new URL(address).origin === new URL(windows.interfaceUrl).origin;
