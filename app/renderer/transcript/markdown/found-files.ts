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

const keep = () =>
  writeStored(
    windowStorage('localStorage'),
    KEY,
    JSON.stringify([...foundFiles()].slice(-MOST_KEPT)),
  );

/**
 * Whether a file was there when somebody last looked, also before the last start: a text that comes back has
 * its links at once.
 */
export const wasFound = (file: string): boolean => foundFiles().has(file);

export function noteFile(file: string, isThere: boolean): void {
  if (wasFound(file) === isThere) return;
  foundFiles()[isThere ? 'add' : 'delete'](file);
  whenIdle(keep);
}
