/*
 * Intercepts the close-tab shortcut before the page gets the key, and sends the renderer a message
 * instead. The returned function comes from the event subscription.
 */
import { closeTabShortcut } from '../../shared/channels/shortcuts';
import { isCloseTabShortcut } from '../../shared/window-shortcuts';
import type { ShellWindow, Unsubscribe } from '../../shell';
import { sendToRenderer } from './send-to-renderer';

export function setupCloseTabShortcut(window: ShellWindow): Unsubscribe {
  return window.contents.on('key-input', (event, input) => {
    if (!isCloseTabShortcut(input, process.platform)) return;
    event.preventDefault();
    sendToRenderer(window, closeTabShortcut, 'focused');
  });
}
