// Are the packages installed that the lock file names? Runs before any package is there.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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

/** npm writes it last. */
const listOfInstalled = (root) => join(root, 'node_modules', '.package-lock.json');

/** npm keeps a list of what it installed; it is compared with the list of what it should. */
export function arePackagesInstalled(root) {
  const wanted = readLock(join(root, 'package-lock.json'));
  const installed = readLock(listOfInstalled(root));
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

/**
 * Fetches only what changed. Where an installation was cut off, all comes anew: npm would take packages
 * for whole that it has half unpacked.
 */
export function installPackages(root) {
  const underWay = join(root, 'node_modules', '.vostrel-under-way');
  const isWhole = existsSync(listOfInstalled(root)) && !existsSync(underWay);
  const command = isWhole ? ['install', '--no-save'] : ['ci'];
  if (isWhole) writeFileSync(underWay, '');
  const options = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'];
  const npm = process.env.npm_execpath;
  const [program, ...first] = npm?.endsWith('.js') ? [process.execPath, npm] : ['npm'];
  const { status, error } = spawnSync(program, [...first, ...command, ...options], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32' && program === 'npm',
  });
  // npm takes back what it could not end itself.
  if (status !== null) rmSync(underWay, { force: true });
  if (status === 0) return;
  throw new Error(
    `The packages could not be installed${error ? ` (${error.message})` : ''}. ` +
      'Check the connection to the package registry, then run the command again.',
  );
}
