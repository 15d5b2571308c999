/** The properties that describe a key in the browser's keyboard events. */
export interface KeyboardKey {
  key: string;
  code: string;
  keyCode: number;
}

/**
 * Arrow keys are stored without their "Arrow" prefix, because the lookup removes it. The values in
 * `ALIASES` must be keys of this table.
 */
const NAMED_KEYS: Record<string, KeyboardKey> = {
  Backspace: { key: 'Backspace', code: 'Backspace', keyCode: 8 },
  Tab: { key: 'Tab', code: 'Tab', keyCode: 9 },
  Enter: { key: 'Enter', code: 'Enter', keyCode: 13 },
  Escape: { key: 'Escape', code: 'Escape', keyCode: 27 },
  Space: { key: ' ', code: 'Space', keyCode: 32 },
  PageUp: { key: 'PageUp', code: 'PageUp', keyCode: 33 },
  PageDown: { key: 'PageDown', code: 'PageDown', keyCode: 34 },
  End: { key: 'End', code: 'End', keyCode: 35 },
  Home: { key: 'Home', code: 'Home', keyCode: 36 },
  Left: { key: 'ArrowLeft', code: 'ArrowLeft', keyCode: 37 },
  Up: { key: 'ArrowUp', code: 'ArrowUp', keyCode: 38 },
  Right: { key: 'ArrowRight', code: 'ArrowRight', keyCode: 39 },
  Down: { key: 'ArrowDown', code: 'ArrowDown', keyCode: 40 },
  Insert: { key: 'Insert', code: 'Insert', keyCode: 45 },
  Delete: { key: 'Delete', code: 'Delete', keyCode: 46 },
};

const ALIASES: Record<string, string> = { Esc: 'Escape', Return: 'Enter', ' ': 'Space' };

export function getKeyboardKey(keyName: string): KeyboardKey {
  const namedKey = NAMED_KEYS[ALIASES[keyName] ?? keyName.replace(/^Arrow/, '')];
  // This is the table's own object, not a copy, so callers must not change it.
  if (namedKey) return namedKey;
  const upper = keyName.toUpperCase();
  if (/^[A-Z]$/.test(upper)) {
    // The case of the name is ignored: "A" and "a" both give key "a", code "KeyA" and key code 65.
    return { key: keyName.toLowerCase(), code: `Key${upper}`, keyCode: upper.charCodeAt(0) };
  }
  if (/^\d$/.test(keyName))
    return { key: keyName, code: `Digit${keyName}`, keyCode: keyName.charCodeAt(0) };
  const functionKey = /^F(\d{1,2})$/.exec(keyName)?.[1];
  // F1 has key code 112, so the number is added to 111: "F12" gives 111 + 12 = 123.
  if (functionKey) return { key: keyName, code: keyName, keyCode: 111 + Number(functionKey) };
  // Other names, such as "é", keep their text as the key, but have no code.
  return { key: keyName, code: '', keyCode: 0 };
}
