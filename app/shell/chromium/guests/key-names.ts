/** The properties that describe a key in the browser's keyboard events. */
export interface NamedKey {
  key: string;
  code: string;
  keyCode: number;
}

const NAMED_KEYS: Record<string, NamedKey> = {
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

export function findKeyByName(name: string): NamedKey {
  const namedKey = NAMED_KEYS[ALIASES[name] ?? name.replace(/^Arrow/, '')];
  if (namedKey) return namedKey;
  const upper = name.toUpperCase();
  if (/^[A-Z]$/.test(upper)) {
    return { key: name.toLowerCase(), code: `Key${upper}`, keyCode: upper.charCodeAt(0) };
  }
  if (/^\d$/.test(name)) return { key: name, code: `Digit${name}`, keyCode: name.charCodeAt(0) };
  const functionKey = /^F(\d{1,2})$/.exec(name)?.[1];
  if (functionKey) return { key: name, code: name, keyCode: 111 + Number(functionKey) };
  return { key: name, code: '', keyCode: 0 };
}
