import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';
import { getUnsentTexts } from './texts-of-account';
import type { TextKind } from './unsent-texts';

const writeCount = createSnapshotStore(0);

/**
 * Like `useState` for the text of an input field, but the text is kept when the field is closed, and after a crash.
 * Never use this for passwords or other secrets, because the text is stored on the disk unencrypted.
 */
export function useStoredDraft(
  kind: TextKind,
  key: string,
): [text: string, write: (text: string) => void] {
  const text = useSyncExternalStore(
    writeCount.subscribe,
    () => getUnsentTexts().read(kind, key) ?? '',
  );
  const write = (newText: string) => {
    getUnsentTexts().write(kind, key, newText || null);
    writeCount.publish((count) => count + 1);
  };
  return [text, write];
}
