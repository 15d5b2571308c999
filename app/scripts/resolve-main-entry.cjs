const { dirname, join, resolve } = require('node:path');

const DEFAULT_OUTPUT_FOLDER = 'dist/release';
const OUTPUT_FOLDER_SETTING = 'VOSTREL_OUTPUT_FOLDER';

/** The application's root holds `app/scripts`, where this file lies. */
const applicationRoot = dirname(dirname(__dirname));

/**
 * The absolute path of the built main-process script.
 * @param {{ env?: Record<string, string | undefined>, frontendRoot?: string }} [options]
 */
function resolveMainEntry({ env = process.env, frontendRoot = applicationRoot } = {}) {
  const outputFolder = env[OUTPUT_FOLDER_SETTING]?.trim() || DEFAULT_OUTPUT_FOLDER;
  return join(resolve(frontendRoot, outputFolder), 'main', 'main.cjs');
}

module.exports = { OUTPUT_FOLDER_SETTING, resolveMainEntry };
