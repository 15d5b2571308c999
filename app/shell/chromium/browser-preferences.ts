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
    // The browser, too, begins anew then.
    return {};
  }
}

const recordIn = (preferences: Preferences, name: string): Preferences => {
  const value = preferences[name];
  return isRecord(value) ? value : {};
};

/**
 * Settings for which the browser has no switch; it reads them when it starts. Whoever types a key into the
 * window would be asked whether the browser may save it, and see it there. Until a page has drawn, the
 * browser fills the window with a colour of its own instead of the desktop's. A window that was enlarged in
 * spite of all, by the wheel in the very moment of Ctrl, has no other way back. And what it tells of a saved
 * file hangs on a button that the window lacks: a piece of it would lie over the page.
 */
export async function settleBrowserPreferences(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default');
  const file = join(folder, 'Preferences');
  const preferences = await readPreferences(file);
  const extensions = recordIn(preferences, 'extensions');
  const theme = recordIn(extensions, 'theme');
  const partition = recordIn(preferences, 'partition');
  const bubble = recordIn(preferences, 'download_bubble');
  const savesPasswords = preferences[SAVES_PASSWORDS] !== false;
  const isQuiet = !savesPasswords && bubble.partial_view_enabled === false;
  const isEnlarged = ZOOM in partition;
  if (isQuiet && !isEnlarged && theme.system_theme === DESKTOP_THEME) return;
  await ensurePrivateDirectory(folder);
  // What it has saved so far are such keys.
  if (savesPasswords) await rm(join(folder, 'Login Data'), { force: true });
  const settled = {
    ...preferences,
    [SAVES_PASSWORDS]: false,
    download_bubble: { ...bubble, partial_view_enabled: false },
    partition: { ...partition, [ZOOM]: undefined },
    extensions: { ...extensions, theme: { ...theme, system_theme: DESKTOP_THEME } },
  };
  await writePrivateFileAtomically(file, JSON.stringify(settled));
}
