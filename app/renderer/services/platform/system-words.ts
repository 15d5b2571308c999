import { prepareOpenFilename } from '../../../shared/safe-filename';
import { pathBaseName } from '../links/project-path';
import { platformService } from './platform-service';

type Modifier = 'primary' | 'control' | 'alt' | 'shift';

export interface KeyCap {
  label: string;
  /** Where it is read out by another name. */
  name?: string;
}

const MAC_CAPS: Record<Modifier, KeyCap> = {
  primary: { label: '⌘', name: 'Command' },
  control: { label: '⌃', name: 'Control' },
  alt: { label: '⌥', name: 'Option' },
  shift: { label: '⇧', name: 'Shift' },
};

const OTHER_CAPS: Record<Modifier, KeyCap> = {
  primary: { label: 'Ctrl', name: 'Control' },
  control: { label: 'Ctrl', name: 'Control' },
  alt: { label: 'Alt' },
  shift: { label: 'Shift' },
};

/** How people of this system call its keys and places. */
export function systemWords(isMac: boolean = platformService.isMac()) {
  const keyCaps = (key: string, modifiers: readonly Modifier[]): KeyCap[] => [
    ...modifiers.map((modifier) => (isMac ? MAC_CAPS : OTHER_CAPS)[modifier]),
    key === 'Esc' ? { label: key, name: 'Escape' } : { label: key },
  ];
  const openFolder = isMac ? 'Open in Finder' : 'Open in file manager';
  return {
    keyCaps,
    /** With the key that begins most shortcuts: "Ctrl+G". */
    shortcut: (key: string) =>
      keyCaps(key, ['primary'])
        .map(({ label }) => label)
        .join(isMac ? '' : '+'),
    openFolder,
    /** Only some kinds of files open in a program; the others are shown in their folder. */
    openFile: (path: string) =>
      prepareOpenFilename(pathBaseName(path)).opensByDefault
        ? 'Open with another application'
        : openFolder,
    appearance: isMac ? 'your macOS appearance' : 'your system’s appearance',
  };
}
