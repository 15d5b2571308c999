import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../base/common/is-record';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';

const SETTING = 'credentials_enable_service';

async function readPreferences(file: string): Promise<Record<string, unknown>> {
  try {
    const preferences: unknown = JSON.parse(await readFile(file, 'utf8'));
    return isRecord(preferences) ? preferences : {};
  } catch {
    // The browser, too, begins anew then.
    return {};
  }
}

/**
 * Whoever types a key into the window would be asked whether the browser may save it, and see it there.
 * The browser has no switch against that, only this setting; it reads it when it starts.
 */
export async function refuseSavedPasswords(profileFolder: string): Promise<void> {
  const folder = join(profileFolder, 'Default');
  const file = join(folder, 'Preferences');
  const preferences = await readPreferences(file);
  if (preferences[SETTING] === false) return;
  await ensurePrivateDirectory(folder);
  // What it has saved so far are such keys.
  await rm(join(folder, 'Login Data'), { force: true });
  await writePrivateFileAtomically(file, JSON.stringify({ ...preferences, [SETTING]: false }));
}
