/** The code that the browser gives to the key with the comma. */
const COMMA_KEY_CODE = 188;

/**
 * Returns the character that identifies a shortcut, with letters in upper case. If the keyboard layout has no Latin
 * letters, this is the character that the key has on an English keyboard. Other layouts, such as AZERTY and Dvorak,
 * keep their own letters, because the browser's key codes follow them. Returns the name of keys such as Escape.
 */
export function getShortcutKey({ key, keyCode }: { key: string; keyCode: number }): string {
  const character = String.fromCharCode(keyCode);
  if (/[A-Z0-9]/.test(character)) return character;
  if (keyCode === COMMA_KEY_CODE && /^\p{Letter}$/u.test(key)) return ',';
  return key.length === 1 ? key.toUpperCase() : key;
}
