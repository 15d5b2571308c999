import { getRecordOrEmptyObject, isRecord } from '../../common/is-record';
import type { ProjectFiles } from './project-files';

const LOCKFILES = {
  npm: ['npm-shrinkwrap.json', 'package-lock.json'],
  pnpm: ['pnpm-lock.yaml'],
  yarn: ['yarn.lock'],
  bun: ['bun.lock', 'bun.lockb'],
};

export type PackageManager = keyof typeof LOCKFILES;
export type PackageManifest = Readonly<Record<string, unknown>>;

const MAX_LENGTH = 1024 * 1024;

export const isPackageManager = (name: string): name is PackageManager =>
  Object.hasOwn(LOCKFILES, name);

export async function hasLockfile(files: ProjectFiles, manager: PackageManager): Promise<boolean> {
  const lockfilesExist = await Promise.all(LOCKFILES[manager].map(files.has));
  return lockfilesExist.includes(true);
}

/** Returns the content of package.json, or null if the file is missing, invalid or unusually long. */
export async function readPackageManifest(files: ProjectFiles): Promise<PackageManifest | null> {
  try {
    const text = (await files.read('package.json')) ?? '';
    if (text.length > MAX_LENGTH) return null;
    const manifest: unknown = JSON.parse(text);
    return isRecord(manifest) ? manifest : null;
  } catch {
    return null;
  }
}

/** Returns the names of all packages that a project depends on, including development and optional dependencies. */
export const getDependencyNames = (manifest: PackageManifest | null): string[] =>
  ['dependencies', 'devDependencies', 'optionalDependencies'].flatMap((kind) =>
    Object.keys(getRecordOrEmptyObject(manifest?.[kind])),
  );

/**
 * Returns the package manager of a project, null if it is unknown or ambiguous, or undefined if the project doesn't
 * specify one.
 */
export async function packageManager(
  files: ProjectFiles,
  manifest: PackageManifest | null,
): Promise<PackageManager | null | undefined> {
  const declared = manifest?.packageManager;
  if (declared !== undefined) {
    const [name = ''] = String(declared).split('@');
    return isPackageManager(name) ? name : null;
  }
  const managers = Object.keys(LOCKFILES).filter(isPackageManager);
  const lockFilesExist = await Promise.all(managers.map((manager) => hasLockfile(files, manager)));
  const usedManagers = managers.filter((_, index) => lockFilesExist[index]);
  const isAmbiguous = usedManagers.length > 1;
  return isAmbiguous ? null : usedManagers[0];
}

async function getPnpmVersion(files: ProjectFiles): Promise<string> {
  const lockFile = (await files.read('pnpm-lock.yaml')) ?? '';
  const format = /^lockfileVersion: '?(\d+)/m.exec(lockFile)?.[1];
  const formatVersion = Number(format ?? 9);
  if (formatVersion < 6) return '7';
  if (formatVersion < 9) return '8';
  // pnpm 9 requires a list of packages in pnpm-workspace.yaml, so a file without one was created by pnpm 10.
  const workspace = await files.read('pnpm-workspace.yaml');
  const lacksPackageList = workspace !== null && !/^packages:/m.test(workspace);
  return lacksPackageList ? '10' : '9';
}

async function getYarnVersion(files: ProjectFiles): Promise<string> {
  const lockFile = (await files.read('yarn.lock')) ?? '';
  const formatVersion = /^__metadata:\s+version: (\d+)/m.exec(lockFile)?.[1];
  if (!formatVersion) return '1';
  return Number(formatVersion) < 7 ? '3' : '4';
}

/**
 * Returns the major version of the package manager that matches the project's lock file. Later versions may refuse
 * the file.
 */
async function versionForLockfile(files: ProjectFiles, manager: PackageManager): Promise<string> {
  if (manager === 'pnpm') return getPnpmVersion(files);
  if (manager === 'yarn') return getYarnVersion(files);
  return '1';
}

/** Returns the name and version of the npm package that contains the project's package manager. */
export async function getPackageManagerWithVersion(
  files: ProjectFiles,
  manager: Exclude<PackageManager, 'npm'>,
  manifest: PackageManifest | null,
): Promise<string> {
  const [, declared] = /^\w+@(\d[\w.-]*)/.exec(String(manifest?.packageManager ?? '')) ?? [];
  const version = declared ?? (await versionForLockfile(files, manager));
  const isNewYarn = manager === 'yarn' && !/^1\b/.test(version);
  return `${isNewYarn ? '@yarnpkg/cli-dist' : manager}@${version}`;
}
