import { isRecord } from '../../../../base/common/is-record';

export type StoredTexts = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Null where the browser keeps nothing for the page. */
export function windowStorage(name: 'localStorage' | 'sessionStorage'): StoredTexts | null {
  try {
    return window[name];
  } catch {
    return null;
  }
}

export function readStored(storage: StoredTexts | null, key: string): string | null {
  try {
    return storage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** What cannot be stored lasts as long as the page; null removes the entry. */
export function writeStored(storage: StoredTexts | null, key: string, text: string | null): void {
  try {
    if (text === null) storage?.removeItem(key);
    else storage?.setItem(key, text);
  } catch {
    // A full or closed storage must not stop the user.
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

/** Empty where there is none, or none that can be read. */
export function parseStoredList(text: string | null): unknown[] {
  try {
    const value: unknown = JSON.parse(text ?? '');
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}
