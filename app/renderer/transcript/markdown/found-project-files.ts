import { runWhenIdle } from '../../kit/run-when-idle';
import {
  getWindowStorage,
  parseStoredList,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

const KEY = 'vostrel.foundFiles.v1';
const MOST_KEPT = 1000;

let foundPaths: Set<unknown> | undefined;

function foundFiles(): Set<unknown> {
  foundPaths ??= new Set(parseStoredList(readStoredText(getWindowStorage('localStorage'), KEY)));
  return foundPaths;
}

const save = () =>
  writeStoredText(
    getWindowStorage('localStorage'),
    KEY,
    JSON.stringify([...foundFiles()].slice(-MOST_KEPT)),
  );

/**
 * Returns whether the file existed at the last check. The results survive a restart, so that file links in messages
 * appear immediately.
 */
export const didFileExistAtLastCheck = (file: string): boolean => foundFiles().has(file);

export function recordFileCheck(file: string, exists: boolean): void {
  if (didFileExistAtLastCheck(file) === exists) return;
  foundFiles()[exists ? 'add' : 'delete'](file);
  runWhenIdle(save);
}
