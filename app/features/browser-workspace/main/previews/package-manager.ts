/*
 * Finds out which package manager a project folder uses. A declaration in the manifest takes
 * precedence, and lockfiles are considered only without one. The functions work on a folder path
 * and treat files that can't be read as absent instead of throwing.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../../../base/common/is-record';

const LOCKFILES = {
  npm: ['npm-shrinkwrap.json', 'package-lock.json'],
  pnpm: ['pnpm-lock.yaml'],
  yarn: ['yarn.lock'],
  bun: ['bun.lock', 'bun.lockb'],
};

export type PackageManager = keyof typeof LOCKFILES;
export type PackageManifest = Readonly<Record<string, unknown>>;

const MOST_BYTES = 1024 * 1024;

/**
 * Checks own keys only, so that a name such as "toString" isn't accepted.
 */
export const isPackageManager = (name: string): name is PackageManager =>
  Object.hasOwn(LOCKFILES, name);

const isFile = (path: string) =>
  stat(path).then(
    (status) => status.isFile(),
    () => false,
  );

export async function hasLockfile(folder: string, manager: PackageManager): Promise<boolean> {
  const found = await Promise.all(LOCKFILES[manager].map((name) => isFile(join(folder, name))));
  return found.includes(true);
}

/** Null for one that can't be read, or is larger than anybody writes. */
export async function readPackageManifest(folder: string): Promise<PackageManifest | null> {
  try {
    const path = join(folder, 'package.json');
    // Checks the size first, so that a huge file is never read into memory.
    if ((await stat(path)).size > MOST_BYTES) return null;
    const manifest: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(manifest) ? manifest : null;
  } catch {
    return null;
  }
}

/** Null where nobody can tell; undefined where the folder says nothing of it. */
export async function packageManager(
  folder: string,
  manifest: PackageManifest | null,
): Promise<PackageManager | null | undefined> {
  const declared = manifest?.packageManager;
  if (declared !== undefined) {
    const [name = ''] = String(declared).split('@');
    return isPackageManager(name) ? name : null;
  }
  const managers = Object.keys(LOCKFILES).filter(isPackageManager);
  const locked = await Promise.all(managers.map((manager) => hasLockfile(folder, manager)));
  // Lockfiles of two managers give null, and none gives undefined. Both npm lockfiles together
  // still count as one manager.
  const [manager, ...others] = managers.filter((_manager, place) => locked[place]);
  return others.length > 0 ? null : manager;
}
