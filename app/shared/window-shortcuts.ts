import { getShortcutKey } from './shortcut-key';

/** A key event that the main process receives from the application's page or a page in the built-in browser. */
interface KeyPress {
  type: 'keyDown' | 'keyUp';
  key: string;
  keyCode: number;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
}

/** Returns whether this is Cmd+W on macOS or Ctrl+W elsewhere, without further modifier keys. */
export function isCloseTabShortcut(input: KeyPress, platform: string): boolean {
  const [primary, other] =
    platform === 'darwin' ? [input.meta, input.control] : [input.control, input.meta];
  return (
    input.type === 'keyDown' &&
    getShortcutKey(input) === 'W' &&
    primary &&
    !other &&
    !input.alt &&
    !input.shift
  );
}

export const isSettingsShortcut = (input: KeyPress): boolean =>
  input.type === 'keyDown' && getShortcutKey(input) === ',' && (input.control || input.meta);
