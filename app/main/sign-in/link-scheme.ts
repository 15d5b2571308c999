import { resolve } from 'node:path';
import type { DesktopShell } from '../../shell';

/** Unpackaged, the system has to start the same executable with the same script. */
function resolveDevProtocolClientArgs(commandLine: string[], scheme: string): string[] | null {
  const script = commandLine[1];
  return script && !script.startsWith(`${scheme}://`) ? [resolve(script)] : null;
}

let isRegistered = true;

/** False once the system has said that it opens none, as where only installed programs may. */
export const hasOwnLinks = (): boolean => isRegistered;

/** Has the system open links of the application's own scheme with this application. */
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
