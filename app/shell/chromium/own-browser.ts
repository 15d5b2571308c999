import { localeFor, SANDBOX_SWITCHES } from '../../../base/node/browser-process';
import { handOver } from '../system/hand-over';
import { removeStaleProfileLock } from './stale-profile-lock';

/**
 * Opens an address in the browser that shows the application, as an ordinary one with a profile of its own:
 * in containers and for root, the system often has none that starts. It outlives the application.
 */
export async function openInOwnBrowser(
  executable: string,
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
  await handOver(executable, [...switches, url], 'your browser', localeFor(profileFolder));
}
