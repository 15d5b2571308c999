import { isRecord, recordOf } from '../../common/is-record';
import type { ProjectFiles } from './project-files';

const LOCKFILES = {
  npm: ['npm-shrinkwrap.json', 'package-lock.json'],
  pnpm: ['pnpm-lock.yaml'],
  yarn: ['yarn.lock'],
  bun: ['bun.lock', 'bun.lockb'],
};

export type PackageManager = keyof typeof LOCKFILES;
export type PackageManifest = Readonly<Record<string, unknown>>;

const MOST_LETTERS = 1024 * 1024;

export const isPackageManager = (name: string): name is PackageManager =>
  Object.hasOwn(LOCKFILES, name);

export async function hasLockfile(files: ProjectFiles, manager: PackageManager): Promise<boolean> {
  const found = await Promise.all(LOCKFILES[manager].map(files.has));
  return found.includes(true);
}

/** Null for one that can't be read, or is larger than anybody writes. */
export async function readPackageManifest(files: ProjectFiles): Promise<PackageManifest | null> {
  try {
    const text = (await files.read('package.json')) ?? '';
    if (text.length > MOST_LETTERS) return null;
    const manifest: unknown = JSON.parse(text);
    return isRecord(manifest) ? manifest : null;
  } catch {
    return null;
  }
}

/** The packages that a project names, whatever it needs them for. */
export const packagesOf = (manifest: PackageManifest | null): string[] =>
  ['dependencies', 'devDependencies', 'optionalDependencies'].flatMap((kind) =>
    Object.keys(recordOf(manifest?.[kind])),
  );

/** Null where nobody can tell; undefined where the project says nothing of it. */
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
  const locked = await Promise.all(managers.map((manager) => hasLockfile(files, manager)));
  const [manager, ...others] = managers.filter((_manager, place) => locked[place]);
  return others.length > 0 ? null : manager;
}

/** A lock file is read by its own generation of the program; a later one may refuse it. */
async function versionForLockfile(files: ProjectFiles, manager: PackageManager): Promise<string> {
  if (manager === 'pnpm') {
    const lock = (await files.read('pnpm-lock.yaml')) ?? '';
    const generation = Number(/^lockfileVersion: '?(\d+)/m.exec(lock)?.[1] ?? 9);
    if (generation < 9) return generation < 6 ? '7' : '8';
    const workspace = await files.read('pnpm-workspace.yaml');
    // The older one takes the file for a list of packages.
    return workspace !== null && !/^packages:/m.test(workspace) ? '10' : '9';
  }
  if (manager === 'yarn') {
    const lock = (await files.read('yarn.lock')) ?? '';
    const [, generation] = /^__metadata:\s+version: (\d+)/m.exec(lock) ?? [];
    if (!generation) return '1';
    return Number(generation) < 7 ? '3' : '4';
  }
  return '1';
}

/** What npm installs to bring the project's package manager, in the version that fits it. */
export async function packageOfManager(
  files: ProjectFiles,
  manager: Exclude<PackageManager, 'npm'>,
  manifest: PackageManifest | null,
): Promise<string> {
  const [, declared] = /^\w+@(\d[\w.-]*)/.exec(String(manifest?.packageManager ?? '')) ?? [];
  const version = declared ?? (await versionForLockfile(files, manager));
  const isNewYarn = manager === 'yarn' && !/^1\b/.test(version);
  return `${isNewYarn ? '@yarnpkg/cli-dist' : manager}@${version}`;
}
