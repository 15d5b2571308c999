import { messageOf } from '../../../base/common/message-of';
import { applicationChannels } from '../../shared/channels/application';
import type { IpcResult } from '../../shared/ipc-result';
import type { DesktopShell, ShellOpener } from '../../shell';
import type { WindowGetter } from '../window/send-to-renderer';

export async function openExternalLink(
  opener: Pick<ShellOpener, 'openUrl'>,
  address: string,
): Promise<IpcResult> {
  try {
    const url = new URL(address);
    if (url.protocol !== 'http:' && url.protocol !== 'https:') {
      return { success: false, error: 'Only http and https links can be opened.' };
    }
    await opener.openUrl(url.href);
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/** The channels that belong to the application itself. */
export function setupApplicationIpc(
  { channels, opener }: Pick<DesktopShell, 'channels' | 'opener'>,
  getMainWindow: WindowGetter,
  requestRestart: () => void,
): void {
  channels.handle(applicationChannels.openExternal, (_sender, url) =>
    openExternalLink(opener, url),
  );
  channels.handle(applicationChannels.restart, (sender) => {
    if (sender.contents === getMainWindow()?.contents) requestRestart();
  });
}
