import { useSyncExternalStore } from 'react';
import { createSnapshotStore } from '../snapshot-store';
import type { TextKind } from './kept-texts';
import { keptTexts } from './texts-of-account';

const writes = createSnapshotStore(0);

/**
 * What is being written in a field, until it is sent or cancelled: it outlasts the field and a crash. It lies on
 * the disk as it is, so no field for keys, passwords or values of variables has it.
 */
export function useKeptText(
  kind: TextKind,
  place: string,
): [text: string, write: (text: string) => void] {
  const text = useSyncExternalStore(writes.subscribe, () => keptTexts().read(kind, place) ?? '');
  const write = (next: string) => {
    keptTexts().write(kind, place, next || null);
    writes.publish((times) => times + 1);
  };
  return [text, write];
}
