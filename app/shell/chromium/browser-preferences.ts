import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../base/common/is-record';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';

const SAVES_PASSWORDS = 'credentials_enable_service';
const DESKTOP_THEME = 1;
const ZOOM = 'per_host_zoom_levels';

type Preferences = Record<string, unknown>;

async function readPreferences(file: string): Promise<Preferences> {
  try {
    const preferences: unknown = JSON.parse(await readFile(file, 'utf8'));
    return isRecord(preferences) ? preferences : {};
  } catch {
    return {};
  }
}

const recordIn = (preferences: Preferences, name: string): Preferences => {
  const value = preferences[name];
  return isRecord(value) ? value : {};
};

/**
 * Changes browser preferences that have no command-line switch, by editing the browser profile. Must run before the
 * browser starts, because the browser only reads them at that time. The changes:
 * - Passwords are no longer saved. Otherwise, the browser would offer to save API keys that the user enters, and would
 *   show them.
 * - The browser uses the desktop's theme, including the background color that fills the window until a page is drawn.
 * - Saved zoom levels are deleted, because the window has no way to reset the zoom.
 * - The notification about downloads is turned off. It belongs to a toolbar button that the window doesn't have, and
 *   would cover a part of the page.
 */
export async function applyRequiredBrowserPreferences(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default');
  const file = join(folder, 'Preferences');
  const preferences = await readPreferences(file);
  const extensions = recordIn(preferences, 'extensions');
  const theme = recordIn(extensions, 'theme');
  const partition = recordIn(preferences, 'partition');
  const downloadBubble = recordIn(preferences, 'download_bubble');
  const savesPasswords = preferences[SAVES_PASSWORDS] !== false;
  const isUpToDate =
    !savesPasswords &&
    theme.system_theme === DESKTOP_THEME &&
    !(ZOOM in partition) &&
    downloadBubble.partial_view_enabled === false;
  if (isUpToDate) return;
  await ensurePrivateDirectory(folder);
  // Deletes the browser's saved passwords, which may include API keys that the user has entered.
  if (savesPasswords) await rm(join(folder, 'Login Data'), { force: true });
  const updated = {
    ...preferences,
    [SAVES_PASSWORDS]: false,
    download_bubble: { ...downloadBubble, partial_view_enabled: false },
    partition: { ...partition, [ZOOM]: undefined },
    extensions: { ...extensions, theme: { ...theme, system_theme: DESKTOP_THEME } },
  };
  await writePrivateFileAtomically(file, JSON.stringify(updated));
}
