import type { EventChannel } from '../../shared/channels/channel';
import type { ShellWindow } from '../../shell';

export type WindowGetter = () => ShellWindow | null;

/** The one way to send news to the window; false, and nothing sent, while there is nobody to hear. */
export function sendToRenderer<Args extends readonly unknown[]>(
  window: ShellWindow | null,
  channel: EventChannel<Args>,
  ...args: Args
): boolean {
  if (!window || window.isDestroyed() || !window.contents.isAlive()) return false;
  return window.contents.send(channel, ...args);
}
