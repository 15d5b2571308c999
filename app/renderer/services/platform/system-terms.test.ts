import { expect, it } from 'vitest';
import { getSystemLabels } from './system-terms';

it.each([
  [true, '⌘G', 'Open in Finder'],
  [false, 'Ctrl+G', 'Open in file manager'],
])(
  'keys and places have the names that the operating system uses (macOS: %s)',
  (isMac, keys, folder) => {
    const words = getSystemLabels(isMac);
    expect([words.shortcut('G'), words.openFolder]).toEqual([keys, folder]);
    expect(words.openFile('docs/plan.docx')).toBe('Open with another application');
    expect(words.openFile('docs/plan.sh')).toBe(folder);
  },
);
