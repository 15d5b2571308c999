import { farewellChannels } from '../../shared/channels/farewell';
import type { ChannelRegistry, ShellWindow } from '../../shell';
import { sendToRenderer } from './send-to-renderer';

/** A slow service takes more than a second for a change that the user has just made. */
const PATIENCE_MS = 5000;

/** Lets the page end what it has begun before its window is taken away; it has a moment for that. */
export async function sayFarewell(
  channels: Pick<ChannelRegistry, 'handle'>,
  window: ShellWindow | null,
  patienceMs = PATIENCE_MS,
): Promise<void> {
  await new Promise<void>((resolve) => {
    channels.handle(farewellChannels.ready, () => resolve());
    if (sendToRenderer(window, farewellChannels.onFarewell)) setTimeout(resolve, patienceMs);
    else resolve();
  });
}
