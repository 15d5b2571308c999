import {
  getEnvironmentForNonAsciiPath,
  SANDBOX_SWITCHES,
} from '../../../base/node/browser-process';
import { openWithProgram } from '../system/open-with-program';
import { removeStaleProfileLock } from './stale-profile-lock';

/**
 * Opens an address in a normal browser window with a separate profile. Uses the browser that also shows the
 * application, because this often works in containers and for the root user, where the system's default browser may
 * fail to start. The browser keeps running after the application has ended.
 */
export async function openInApplicationBrowser(
  browserPath: string,
  profileFolder: string,
  url: string,
): Promise<void> {
  await removeStaleProfileLock(profileFolder);
  const switches = [
    `--user-data-dir=${profileFolder}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    ...SANDBOX_SWITCHES,
  ];
  await openWithProgram(
    browserPath,
    [...switches, url],
    'your browser',
    getEnvironmentForNonAsciiPath(profileFolder),
  );
}
