import { readFile } from 'node:fs/promises';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { SystemTheme } from '../system/theme';

const DARK_DESKTOP = 'system-dark';

/**
 * The window opens before its page can say which theme the user has chosen, and before the desktop can
 * say how it looks. So what held in the last run holds until then. Answers how to wait for it.
 */
export function rememberTheme(theme: SystemTheme, file: () => string): () => Promise<void> {
  let restoring: Promise<void> | undefined;
  let known = '';
  let writing = Promise.resolve();

  theme.on('changed', () => {
    const { source, isToldOfChanges } = theme;
    // A browser that begins dark takes the desktop for dark until it is told otherwise.
    const isDarkDesktop = source === 'system' && isToldOfChanges && theme.prefersDark();
    const look = isDarkDesktop ? DARK_DESKTOP : source;
    if (look === known) return;
    known = look;
    writing = writing
      .then(() => writePrivateFileAtomically(file(), look))
      .catch((error) => console.warn('[shell] The theme will not be remembered:', error));
  });
  const restore = async () => {
    // Who has chosen none has a light window, whatever the system's theme.
    const look = await readFile(file(), 'utf8').catch(() => 'light');
    // The page was quicker.
    if (known !== '') return;
    if (look === DARK_DESKTOP) {
      known = look;
      theme.learn(true);
    } else if (look === 'dark' || look === 'light') {
      known = look;
      theme.source = look;
    }
  };
  return () => {
    restoring ??= restore();
    return restoring;
  };
}
