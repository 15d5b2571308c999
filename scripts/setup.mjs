// Installs missing programs and packages, as the first step of `npm start`, `npm test` and `npm run build`. It can
// use only Node.js itself, because no package may be installed yet.
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { arePackagesInstalled, installPackages } from './setup/packages.mjs';
import { findMissingPrograms, installPrograms } from './setup/programs.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const OLDEST_NODE = [20, 19];

function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > OLDEST_NODE[0] || (major === OLDEST_NODE[0] && minor >= OLDEST_NODE[1])) return;
  throw new Error(
    `Vostrel needs Node.js ${OLDEST_NODE.join('.')} or newer. This is version ${process.versions.node}.`,
  );
}

function checkTemporaryFolder() {
  if (existsSync(tmpdir())) return;
  throw new Error(
    `The folder for temporary files does not exist: ${tmpdir()}. Create it, or set TMPDIR to another folder.`,
  );
}

/**
 * Installs missing programs and packages, and prints nothing if there are none. Ends the process if something can't
 * be installed.
 */
export function installRequirements({ withTests = false } = {}) {
  try {
    checkNode();
    checkTemporaryFolder();
    const missing = findMissingPrograms({ withTests });
    if (missing.length > 0) installPrograms(missing, { withTests });
    if (!arePackagesInstalled(root)) {
      console.log('Installing npm packages.');
      installPackages(root);
    }
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) installRequirements({ withTests: true });
