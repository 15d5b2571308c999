// Are the packages installed that the lock file names? Runs before any package is there.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

function readLock(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages ?? {};
  } catch {
    return {};
  }
}

/** Packages for other systems are in the lock file, but never on the disk. */
const isOptional = (entry) => entry.optional || entry.devOptional || entry.peer;

/** npm keeps a list of what it installed; it is compared with the list of what it should. */
export function arePackagesInstalled(root) {
  const wanted = readLock(join(root, 'package-lock.json'));
  const installed = readLock(join(root, 'node_modules', '.package-lock.json'));
  return Object.entries(wanted).every(([place, entry]) => {
    if (!place.startsWith('node_modules/')) return true;
    const found = installed[place];
    if (!found) return isOptional(entry);
    return (
      found.version === entry.version &&
      found.integrity === entry.integrity &&
      existsSync(join(root, place))
    );
  });
}

export function installPackages(root) {
  // A fresh start is quickest by the lock file alone; later only what changed is fetched.
  const command = existsSync(join(root, 'node_modules')) ? ['install', '--no-save'] : ['ci'];
  const options = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'];
  const npm = process.env.npm_execpath;
  const [program, ...first] = npm?.endsWith('.js') ? [process.execPath, npm] : ['npm'];
  const { status, error } = spawnSync(program, [...first, ...command, ...options], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32' && program === 'npm',
  });
  if (status === 0) return;
  throw new Error(
    `The packages could not be installed${error ? ` (${error.message})` : ''}. ` +
      'Check the connection to the package registry, then run the command again.',
  );
}
