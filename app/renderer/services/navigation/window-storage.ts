import { isRecord } from '../../../../base/common/is-record';

export type WindowStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Returns the browser's storage, or null if the browser denies access to it. */
export function getWindowStorage(name: 'localStorage' | 'sessionStorage'): WindowStorage | null {
  try {
    return window[name];
  } catch {
    return null;
  }
}

export function readStoredText(storage: WindowStorage | null, key: string): string | null {
  try {
    return storage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** Stores a text, or removes the entry if `text` is null. */
export function writeStoredText(
  storage: WindowStorage | null,
  key: string,
  text: string | null,
): void {
  try {
    if (text === null) storage?.removeItem(key);
    else storage?.setItem(key, text);
  } catch {
    // Ignores errors, because the application works without the storage, which may be full or disabled.
  }
}

export function parseStoredRecord(text: string | null): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text ?? '');
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** Parses a JSON array. Returns an empty array if the text is missing or invalid. */
export function parseStoredList(text: string | null): unknown[] {
  try {
    const value: unknown = JSON.parse(text ?? '');
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}
