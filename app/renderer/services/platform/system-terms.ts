import { prepareOpenFilename } from '../../../shared/safe-filename';
import { pathBaseName } from '../links/project-path';
import { platformService } from './platform-service';

type Modifier = 'primary' | 'control' | 'alt' | 'shift';

export interface KeyCap {
  label: string;
  /** The name for screen readers, if it differs from the label. */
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

/** Returns the labels for keys, shortcuts and folders that are usual on this operating system. */
export function getLabelsForOperatingSystem(isMac: boolean = platformService.isMac()) {
  const modifierCaps = isMac ? MAC_CAPS : OTHER_CAPS;
  const keyCaps = (key: string, modifiers: readonly Modifier[]): KeyCap[] => [
    ...modifiers.map((modifier) => modifierCaps[modifier]),
    key === 'Esc' ? { label: key, name: 'Escape' } : { label: key },
  ];
  const openFolder = isMac ? 'Open in Finder' : 'Open in file manager';
  return {
    keyCaps,
    /** Returns a shortcut with the system's main modifier key, such as `Ctrl+G`. */
    shortcut: (key: string) =>
      keyCaps(key, ['primary'])
        .map(({ label }) => label)
        .join(isMac ? '' : '+'),
    openFolder,
    openFile: (path: string) =>
      prepareOpenFilename(pathBaseName(path)).opensByDefault
        ? 'Open with another application'
        : openFolder,
    appearance: isMac ? 'your macOS appearance' : 'your system’s appearance',
  };
}
