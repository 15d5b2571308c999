/*
 * Passes the macOS flag explicitly, so both sets of labels are checked whatever system runs the
 * test.
 */
import { expect, it } from 'vitest';
import { getLabelsForOperatingSystem } from './system-terms';

it.each([
  [true, '⌘G', 'Open in Finder'],
  [false, 'Ctrl+G', 'Open in file manager'],
])(
  'keyboard shortcuts and the file manager are named as on the user’s operating system (macOS: %s)',
  (isMac, keys, folder) => {
    const words = getLabelsForOperatingSystem(isMac);
    expect([words.shortcut('G'), words.openFolder]).toEqual([keys, folder]);
    expect(words.openFile('docs/plan.docx')).toBe('Open with another application');
    // A name that does not open by default gets the folder label instead.
    expect(words.openFile('docs/plan.sh')).toBe(folder);
  },
);
