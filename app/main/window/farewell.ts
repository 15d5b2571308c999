import { farewellChannels, type IsCertain } from '../../shared/channels/farewell';
import type { ChannelRegistry, ShellWindow } from '../../shell';
import { sendToRenderer } from './send-to-renderer';

/** A slow service takes more than a second for a change that the user has just made. */
const PATIENCE_MS = 5000;

/** What was typed just now is on its way from the page. */
const LAST_LETTERS_MS = 300;

async function waitForPage(
  channels: Pick<ChannelRegistry, 'handle'>,
  window: ShellWindow | null,
  isCertain: IsCertain,
  patienceMs: number,
): Promise<void> {
  await new Promise<void>((resolve) => {
    channels.handle(farewellChannels.ready, (_, isReadyFor) => {
      // An answer that took too long for the other question says nothing about this one.
      if (isReadyFor === isCertain) resolve();
    });
    if (sendToRenderer(window, farewellChannels.onFarewell, isCertain)) {
      setTimeout(resolve, patienceMs);
    } else resolve();
  });
}

type Farewell = (
  channels: Pick<ChannelRegistry, 'handle'>,
  window: ShellWindow | null,
) => Promise<void>;

/** Lets the page hand over what was written there, before the user is asked whether the window may go. */
export const collectLastLetters: Farewell = (channels, window) =>
  waitForPage(channels, window, false, LAST_LETTERS_MS);

/** Lets the page end what it has begun before its window is taken away; it has a moment for that. */
export const sayFarewell: Farewell = (channels, window) =>
  waitForPage(channels, window, true, PATIENCE_MS);
