import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

const DEFAULT_OUTPUT_FOLDER = 'dist/release';
export const OUTPUT_FOLDER_SETTING = 'VOSTREL_OUTPUT_FOLDER';

/** The application's root holds `app/scripts`, where this file lies. */
const applicationRoot = dirname(dirname(dirname(fileURLToPath(import.meta.url))));

/**
 * The absolute path of the built main-process script.
 * @param {{ env?: Record<string, string | undefined>, frontendRoot?: string }} [options]
 */
export function resolveMainEntry({ env = process.env, frontendRoot = applicationRoot } = {}) {
  const outputFolder = env[OUTPUT_FOLDER_SETTING]?.trim() || DEFAULT_OUTPUT_FOLDER;
  return join(resolve(frontendRoot, outputFolder), 'main', 'main.js');
}
