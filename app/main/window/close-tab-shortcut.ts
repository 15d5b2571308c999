import { closeTabShortcut } from '../../shared/channels/shortcuts';
import type { KeyInput, ShellWindow, Unsubscribe } from '../../shell';
import { sendToRenderer } from './send-to-renderer';

/** W with the platform's own modifier and no other. */
export function isCloseTabShortcut(input: KeyInput, platform: NodeJS.Platform): boolean {
  const [primary, other] =
    platform === 'darwin' ? [input.meta, input.control] : [input.control, input.meta];
  return (
    input.type === 'keyDown' &&
    input.key.toLowerCase() === 'w' &&
    primary &&
    !other &&
    !input.alt &&
    !input.shift
  );
}

export function setupCloseTabShortcut(window: ShellWindow): Unsubscribe {
  return window.contents.on('key-input', (event, input) => {
    if (!isCloseTabShortcut(input, process.platform)) return;
    event.preventDefault();
    sendToRenderer(window, closeTabShortcut, 'focused');
  });
}
