import { whenIdle } from '../../kit/idle-moments';
import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';

const KEY = 'vostrel.foundFiles.v1';
const MOST_KEPT = 1000;

let found: Set<unknown> | undefined;

function foundFiles(): Set<unknown> {
  found ??= new Set(parseStoredList(readStored(windowStorage('localStorage'), KEY)));
  return found;
}

const save = () =>
  writeStored(
    windowStorage('localStorage'),
    KEY,
    JSON.stringify([...foundFiles()].slice(-MOST_KEPT)),
  );

/**
 * Returns whether the file existed when it was last checked, even before a restart. Texts can therefore show links to
 * files immediately.
 */
export const wasFound = (file: string): boolean => foundFiles().has(file);

export function noteFile(file: string, exists: boolean): void {
  if (wasFound(file) === exists) return;
  foundFiles()[exists ? 'add' : 'delete'](file);
  whenIdle(save);
}
