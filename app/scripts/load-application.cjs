// The entry script of the application: it hands over to the built main process. Both are CommonJS, which
// Node.js reads sooner than ES modules.
const { existsSync } = require('node:fs');
const { OUTPUT_FOLDER_SETTING, resolveMainEntry } = require('./resolve-main-entry.cjs');

const entry = resolveMainEntry();
if (!existsSync(entry)) {
  throw new Error(
    `The main-process script is missing: ${entry}. Build it first (npm run build), or set ` +
      `${OUTPUT_FOLDER_SETTING} to the matching output folder.`,
  );
}
require(entry);
