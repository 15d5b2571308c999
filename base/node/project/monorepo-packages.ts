/*
 * Turns a project's workspace lists into packages that can be examined like projects of their own.
 * Candidate folders come from package.json and pnpm-workspace.yaml, and those without a readable
 * manifest are dropped. Each package's `files` resolves paths against its own folder, so functions
 * that take `ProjectFiles` work on it unchanged.
 */
import { join, normalize } from 'node:path';
import { getRecordOrEmptyObject } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { getDependencyNames, type PackageManifest, readPackageManifest } from './package-manager';
import type { ProjectFiles } from './project-files';

/** A package of a monorepo. */
export interface MonorepoPackage {
  folder: string;
  files: ProjectFiles;
  manifest: PackageManifest;
}

export const getFilesInSubfolder = (files: ProjectFiles, folder: string): ProjectFiles => ({
  // Must work without `this`, because callers detach it, as in `map(files.has)`.
  has: (path) => files.has(join(folder, path)),
  read: (path) => files.read(join(folder, path)),
  names: (path) => files.names(join(folder, path)),
});

/**
 * Returns the folders of a monorepo's packages. The project lists them one by one, such as "tools/lint", or as a
 * pattern such as "apps/*".
 */
async function findPackageFolders(files: ProjectFiles): Promise<string[]> {
  const { workspaces } = (await readPackageManifest(files)) ?? {};
  // `workspaces` is either the list itself or an object that has the list in `packages`.
  const npmPatterns = Array.isArray(workspaces)
    ? workspaces
    : getRecordOrEmptyObject(workspaces).packages;
  const pnpmWorkspace = (await files.read('pnpm-workspace.yaml')) ?? '';
  const pnpmPatterns = Array.from(
    pnpmWorkspace.matchAll(/^\s*-\s+['"]?([^\s'"]+)/gm),
    ([, pattern]) => pattern,
  );
  const folders: string[] = [];
  // If package.json has no list, `flat()` keeps the undefined value as an entry, so it has to be
  // filtered out.
  for (const pattern of [npmPatterns, pnpmPatterns].flat().filter(hasText)) {
    if (!pattern.includes('*')) {
      folders.push(normalize(pattern));
      continue;
    }
    const [parentFolder = ''] = pattern.split('*');
    const names = await files.names(parentFolder);
    folders.push(...names.map((name) => join(parentFolder, name)));
  }
  return folders;
}

/** Returns the packages of a monorepo, or an empty list for any other project. */
export async function readMonorepoPackages(files: ProjectFiles): Promise<MonorepoPackage[]> {
  const packages: MonorepoPackage[] = [];
  for (const folder of await findPackageFolders(files)) {
    const packageFiles = getFilesInSubfolder(files, folder);
    const manifest = await readPackageManifest(packageFiles);
    if (manifest) packages.push({ folder, files: packageFiles, manifest });
  }
  return packages;
}

export async function usesPackage(files: ProjectFiles, name: string): Promise<boolean> {
  const manifests = (await readMonorepoPackages(files)).map(({ manifest }) => manifest);
  return [await readPackageManifest(files), ...manifests].some((manifest) =>
    getDependencyNames(manifest).includes(name),
  );
}
