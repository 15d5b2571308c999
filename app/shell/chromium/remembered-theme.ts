import { readFile } from 'node:fs/promises';
import { writePrivateFileAtomically } from '../../../base/node/private-file';
import type { ShellTheme } from '../system';

/**
 * The window opens before its page can say which theme the user has chosen, so the choice of the
 * last run holds until then. Answers how to wait for it.
 */
export function rememberTheme(theme: ShellTheme, file: () => string): () => Promise<void> {
  let restoring: Promise<void> | undefined;
  let known = '';
  let writing = Promise.resolve();

  theme.on('changed', () => {
    const { source } = theme;
    if (source === known) return;
    known = source;
    writing = writing
      .then(() => writePrivateFileAtomically(file(), source))
      .catch((error) => console.warn('[shell] The theme will not be remembered:', error));
  });
  const restore = async () => {
    // Who has chosen none has a light window, whatever the system's theme.
    const source = await readFile(file(), 'utf8').catch(() => 'light');
    // The page was quicker.
    if (known !== '' || (source !== 'dark' && source !== 'light')) return;
    known = source;
    theme.source = source;
  };
  return () => {
    restoring ??= restore();
    return restoring;
  };
}
