/*
 * Finds the packages of a monorepo, and tells whether the top folder or one of these packages uses
 * a given dependency. Patterns from package.json and pnpm-workspace.yaml are turned into folders,
 * and those with a manifest become parts. Each part reads its files through a view whose paths
 * start at its own folder.
 */
import { join } from 'node:path';
import { recordOf } from '../../common/is-record';
import { hasText } from '../../common/non-empty-text';
import { type PackageManifest, packagesOf, readPackageManifest } from './package-manager';
import type { ProjectFiles } from './project-files';

/** A package of a monorepo. */
export interface ProjectPart {
  folder: string;
  files: ProjectFiles;
  manifest: PackageManifest;
}

export const within = (files: ProjectFiles, folder: string): ProjectFiles => ({
  has: (path) => files.has(join(folder, path)),
  read: (path) => files.read(join(folder, path)),
  names: (path) => files.names(join(folder, path)),
});

/** Such as "apps/*" or "tools/lint". */
async function foldersNamed(files: ProjectFiles): Promise<string[]> {
  const { workspaces } = (await readPackageManifest(files)) ?? {};
  // `workspaces` is either a list or an object with the list in `packages`.
  const named = Array.isArray(workspaces) ? workspaces : recordOf(workspaces).packages;
  const listed = (await files.read('pnpm-workspace.yaml')) ?? '';
  const lines = Array.from(listed.matchAll(/^\s*-\s+['"]?([^\s'"]+)/gm), ([, line]) => line);
  const folders: string[] = [];
  for (const pattern of [named, lines].flat().filter(hasText)) {
    const [place = ''] = pattern.split('*');
    const names = place === pattern ? [''] : await files.names(place);
    folders.push(...names.map((name) => join(place, name)));
  }
  return folders;
}

/** The packages of a monorepo; none for any other project. */
export async function projectParts(files: ProjectFiles): Promise<ProjectPart[]> {
  const parts: ProjectPart[] = [];
  for (const folder of await foldersNamed(files)) {
    const own = within(files, folder);
    const manifest = await readPackageManifest(own);
    if (manifest) parts.push({ folder, files: own, manifest });
  }
  return parts;
}

export async function usesPackage(files: ProjectFiles, name: string): Promise<boolean> {
  const parts = (await projectParts(files)).map(({ manifest }) => manifest);
  return [await readPackageManifest(files), ...parts].some((manifest) =>
    packagesOf(manifest).includes(name),
  );
}
