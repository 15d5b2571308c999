import type { EventChannel } from '../../shared/channels/channel';
import type { ShellWindow } from '../../shell';

export type WindowGetter = () => ShellWindow | null;

/** Sends an event to the window. Returns false if there is no page that could receive it. */
export function sendToRenderer<Args extends readonly unknown[]>(
  window: ShellWindow | null,
  channel: EventChannel<Args>,
  ...args: Args
): boolean {
  if (!window || window.isDestroyed() || !window.contents.isAlive()) return false;
  return window.contents.send(channel, ...args);
}
