import type { ProjectFiles } from './project-files';

/** A project that lies nowhere. */
export const filesOf = (files: Record<string, string>): ProjectFiles => ({
  has: async (path) => path in files,
  read: async (path) => files[path] ?? null,
  async names(folder) {
    const start = folder && `${folder.replace(/\/$/, '')}/`;
    const below = Object.keys(files).filter((path) => path.startsWith(start));
    return [...new Set(below.map((path) => path.slice(start.length).split('/')[0] ?? ''))];
  },
});

/** With the one file that says most of a project. */
export const projectWith = (manifest: object, ...others: string[]): ProjectFiles =>
  filesOf({
    'package.json': JSON.stringify(manifest),
    ...Object.fromEntries(others.map((path) => [path, ''])),
  });
