import { readFile } from 'node:fs/promises';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { SystemTheme } from '../system/theme';

const DARK_DESKTOP = 'system-dark';

/**
 * Saves the theme to a file whenever it changes, and returns a function that restores it from there. The window opens
 * with the theme of the last run, because neither its page nor the desktop has reported the current one by then.
 */
export function saveAndRestoreTheme(theme: SystemTheme, file: () => string): () => Promise<void> {
  let restoring: Promise<void> | undefined;
  let savedAppearance = '';
  let writing = Promise.resolve();

  theme.on('changed', () => {
    const { source, receivesSystemChanges: isToldOfChanges } = theme;
    // Only a desktop that reports changes is remembered as dark. If the browser starts in dark mode, it assumes that
    // the desktop is dark until it is told otherwise.
    const isDarkDesktop = source === 'system' && isToldOfChanges && theme.prefersDark();
    const appearance = isDarkDesktop ? DARK_DESKTOP : source;
    if (appearance === savedAppearance) return;
    savedAppearance = appearance;
    writing = writing
      .then(() => writePrivateFileAtomically(file(), appearance))
      .catch((error) => console.warn('[shell] The theme will not be remembered:', error));
  });
  const restore = async () => {
    // Without a saved choice, the window is light, whatever the system's theme is.
    const appearance = await readFile(file(), 'utf8').catch(() => 'light');
    // The page has already set the theme.
    if (savedAppearance !== '') return;
    if (appearance === DARK_DESKTOP) {
      savedAppearance = appearance;
      theme.updateSystemDark(true);
    } else if (appearance === 'dark' || appearance === 'light') {
      savedAppearance = appearance;
      theme.source = appearance;
    }
  };
  return () => {
    restoring ??= restore();
    return restoring;
  };
}
