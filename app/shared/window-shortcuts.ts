/** A key as the main process hears it, in the application's page and in those of the in-app browser. */
interface HeardKey {
  type: 'keyDown' | 'keyUp';
  key: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
}

/** W with the platform's own modifier and no other. */
export function isCloseTabShortcut(input: HeardKey, platform: string): boolean {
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

export const isSettingsShortcut = ({ type, key, control, meta }: HeardKey): boolean =>
  type === 'keyDown' && key === ',' && (control || meta);
