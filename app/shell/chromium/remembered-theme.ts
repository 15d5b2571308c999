import { readFile } from 'node:fs/promises';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { SystemTheme } from '../system/theme';

const DARK_DESKTOP = 'system-dark';

/** Saves the theme whenever it changes. The returned function restores the saved theme. */
export function saveAndRestoreTheme(
  theme: SystemTheme,
  getFilePath: () => string,
): () => Promise<void> {
  let restoring: Promise<void> | undefined;
  let savedAppearance = '';
  let writing = Promise.resolve();

  theme.on('changed', () => {
    const { source, receivesSystemChanges } = theme;
    // Also saves whether the desktop is dark, because the next start needs a theme before the desktop has reported its
    // own.
    const isDarkDesktop = source === 'system' && receivesSystemChanges && theme.prefersDark();
    const appearance = isDarkDesktop ? DARK_DESKTOP : source;
    if (appearance === savedAppearance) return;
    savedAppearance = appearance;
    writing = writing
      .then(() => writePrivateFileAtomically(getFilePath(), appearance))
      .catch((error) => console.warn('[shell] Could not save the theme:', error));
  });
  const restore = async () => {
    // Assumes a light window if no theme has been saved, even on a dark desktop.
    const appearance = await readFile(getFilePath(), 'utf8').catch(() => 'light');
    // If the page has set a theme while the saved one was being read, keeps the page's theme.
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
