// The entry script of the application: it hands over to the built main process.
import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { OUTPUT_FOLDER_SETTING, resolveMainEntry } from './resolve-main-entry.mjs';

const entry = resolveMainEntry();
if (!existsSync(entry)) {
  throw new Error(
    `The main-process script is missing: ${entry}. Build it first (npm run build), or set ` +
      `${OUTPUT_FOLDER_SETTING} to the matching output folder.`,
  );
}
await import(pathToFileURL(entry).href);
