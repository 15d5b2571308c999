/*
 * Handles two requests from the application's windows: opening a link outside the application and
 * restarting it. A link passes a series of checks before the system opener gets it, and the
 * outcome is returned as a result object, including errors thrown on the way.
 */
import { getErrorMessage } from '../../../base/common/message-of';
import { applicationChannels } from '../../shared/channels/application';
import type { IpcResult } from '../../shared/ipc-result';
import type { DesktopShell } from '../../shell';
import { redactUrl } from '../release-configuration';
import { isInterfaceAddress } from '../window/interface-address';
import type { WindowGetter } from '../window/send-to-renderer';
import { sanitizeMailtoLink } from './mailto-link';

/** Opens a web link in the system browser, or an email link in the mail program. Refuses all other links. */
export async function openExternalLink(
  { opener, windows }: Pick<DesktopShell, 'opener' | 'windows'>,
  address: string,
): Promise<IpcResult> {
  try {
    if (!URL.canParse(address)) {
      return { success: false, error: 'This link is not a valid web address.' };
    }
    const url = new URL(address);
    if (url.protocol === 'mailto:') {
      // The `await` matters here and below: without it, a rejection would bypass the `catch`.
      await opener.openUrl(sanitizeMailtoLink(url));
      return { success: true };
    }
    // An allowlist, so a `file:` link, for example, is refused.
    if (url.protocol !== 'http:' && url.protocol !== 'https:') {
      return {
        success: false,
        error: 'Only web and email links can be opened.',
      };
    }
    if (isInterfaceAddress(windows, address)) {
      console.warn(
        'Did not open a link in the browser, because it leads to one of Vostrel’s own pages:',
        redactUrl(address),
      );
      return { success: false, error: 'This link only works inside Vostrel.' };
    }
    await opener.openUrl(url.href);
    return { success: true };
  } catch (error) {
    return { success: false, error: getErrorMessage(error) };
  }
}

/** Registers the IPC channels for opening external links and restarting the application. */
export function setupApplicationIpc(
  shell: Pick<DesktopShell, 'channels' | 'opener' | 'windows'>,
  getMainWindow: WindowGetter,
  requestRestart: () => void,
): void {
  shell.channels.handle(applicationChannels.openExternal, (_sender, url) =>
    openExternalLink(shell, url),
  );
  shell.channels.handle(applicationChannels.restart, (sender) => {
    // A request from another window is ignored without an answer that says so.
    if (sender.contents === getMainWindow()?.contents) requestRestart();
  });
}
