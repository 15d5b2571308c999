import { type WillClose, windowClosingChannels } from '../../shared/channels/window-closing';
import type { ChannelRegistry, ShellWindow } from '../../shell';
import { sendToRenderer } from './send-to-renderer';

/**
 * How long to wait until the page has finished its work. Saving the user's last change can take more than a second if
 * the cloud service is slow.
 */
const FINISH_TIMEOUT_MS = 5000;

/** How long to wait until the page has saved what the user has just typed. */
const UNSAVED_TEXT_TIMEOUT_MS = 300;

/**
 * Tells the page that the window is about to close, and waits for its response or the timeout. `isCertain` is false if
 * the user can still cancel.
 */
async function waitForPage(
  channels: Pick<ChannelRegistry, 'handle'>,
  window: ShellWindow | null,
  isCertain: WillClose,
  timeoutMs: number,
): Promise<void> {
  await new Promise<void>((resolve) => {
    channels.handle(windowClosingChannels.ready, (_, isCertainInResponse) => {
      // The page is told twice that the window will close: while the user can still cancel, and when it is certain.
      // Ignores a late response to the first message.
      if (isCertainInResponse === isCertain) resolve();
    });
    if (sendToRenderer(window, windowClosingChannels.onClosing, isCertain)) {
      setTimeout(resolve, timeoutMs);
    } else resolve();
  });
}

type WaitForPage = (
  channels: Pick<ChannelRegistry, 'handle'>,
  window: ShellWindow | null,
) => Promise<void>;

/** Waits until the page has saved what the user has typed, before the user is asked whether to quit. */
export const waitUntilDraftsAreSaved: WaitForPage = (channels, window) =>
  waitForPage(channels, window, false, UNSAVED_TEXT_TIMEOUT_MS);

/** Waits for a limited time until the page has finished its work, before its window is closed. */
export const waitUntilPageCanClose: WaitForPage = (channels, window) =>
  waitForPage(channels, window, true, FINISH_TIMEOUT_MS);
