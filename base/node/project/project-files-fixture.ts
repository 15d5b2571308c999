import type { ProjectFiles } from './project-files';

/** Creates a project in memory that consists of the given files. */
export const createProjectFiles = (files: Record<string, string>): ProjectFiles => ({
  has: async (path) => path in files,
  read: async (path) => files[path] ?? null,
  async names(folder) {
    const start = folder && `${folder.replace(/\/$/, '')}/`;
    const below = Object.keys(files).filter((path) => path.startsWith(start));
    return [...new Set(below.map((path) => path.slice(start.length).split('/')[0] ?? ''))];
  },
});

/** Creates a project in memory with the given package.json, and with empty files at the given paths. */
export const createProjectWithManifest = (
  manifest: object,
  ...otherFiles: string[]
): ProjectFiles =>
  createProjectFiles({
    'package.json': JSON.stringify(manifest),
    ...Object.fromEntries(otherFiles.map((path) => [path, ''])),
  });
