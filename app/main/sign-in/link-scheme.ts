import { resolve } from 'node:path';
import type { DesktopShell } from '../../shell';

/**
 * Returns the path of the script that the system must run to start an unpackaged application, or null if there is none.
 */
function resolveDevProtocolClientArgs(commandLine: string[], scheme: string): string[] | null {
  const script = commandLine[1];
  return script && !script.startsWith(`${scheme}://`) ? [resolve(script)] : null;
}

let isRegistered = true;

/**
 * Returns false if this application could not be registered as the handler for its links, for example because the
 * program `xdg-mime` is missing.
 */
export const isLinkSchemeRegistered = (): boolean => isRegistered;

/** Registers this application with the system as the handler for its URL scheme. */
export async function registerLinkScheme(
  application: DesktopShell['application'],
  scheme: string,
  commandLine: string[],
): Promise<void> {
  const { isPackaged } = application;
  const launchArguments = isPackaged ? null : resolveDevProtocolClientArgs(commandLine, scheme);
  if (!isPackaged && !launchArguments) return;
  const launch = launchArguments
    ? { executable: process.execPath, arguments: launchArguments }
    : undefined;
  isRegistered = await application.registerLinkScheme(scheme, launch);
  console.info('[auth-deeplink] registered link scheme', {
    mode: isPackaged ? 'packaged' : 'development',
    registered: isRegistered,
    scheme,
    launchArguments: launchArguments !== null,
  });
  const isDefault = await application.isLinkSchemeHandler(scheme);
  console.info('[auth-deeplink] default link handler', isDefault);
}
