// Checks and installs the packages in the lock file. It can't use any packages itself.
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

/** Returns whether a package is allowed to be missing, for example because it is for another operating system. */
const isOptional = (entry) => entry.optional || entry.devOptional || entry.peer;

/** Returns the path of npm's own list of installed packages, which npm writes when an installation is complete. */
const listOfInstalled = (root) => join(root, 'node_modules', '.package-lock.json');

/** Returns whether all packages in the lock file are installed, according to npm's own list. */
export function arePackagesInstalled(root) {
  const lockedPackages = readLock(join(root, 'package-lock.json'));
  const installed = readLock(listOfInstalled(root));
  return Object.entries(lockedPackages).every(([packagePath, entry]) => {
    if (!packagePath.startsWith('node_modules/')) return true;
    const installedEntry = installed[packagePath];
    if (!installedEntry) return isOptional(entry);
    return (
      installedEntry.version === entry.version &&
      installedEntry.integrity === entry.integrity &&
      existsSync(join(root, packagePath))
    );
  });
}

/**
 * Installs missing and changed packages. If the last installation was interrupted, installs all packages again,
 * because npm would consider partly unpacked ones complete.
 */
export function installPackages(root) {
  const marker = join(root, 'node_modules', '.vostrel-under-way');
  const wasCompleted = existsSync(listOfInstalled(root)) && !existsSync(marker);
  // Marks the installation as incomplete until `npm install` has finished. `npm ci` needs no marker, because npm's list
  // of installed packages is missing until `npm ci` has finished.
  if (wasCompleted) writeFileSync(marker, '');
  const command = wasCompleted ? ['install', '--no-save'] : ['ci'];
  const options = ['--no-audit', '--no-fund', '--no-update-notifier', '--loglevel=error'];
  const npmScript = process.env.npm_execpath;
  const npm = npmScript?.endsWith('.js') ? [process.execPath, npmScript] : ['npm'];
  const [program, ...parameters] = [...npm, ...command, ...options];
  const { status, error } = spawnSync(program, parameters, {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32' && program === 'npm',
  });
  // If npm was killed, the marker file stays, so that the next run installs all packages again. After any other
  // failure, npm has already undone the installation.
  if (status !== null) rmSync(marker, { force: true });
  if (status === 0) return;
  throw new Error(
    `The npm packages could not be installed${error ? ` (${error.message})` : ''}. ` +
      'Check your internet connection, then run this command again.',
  );
}
