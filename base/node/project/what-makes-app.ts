import { join } from 'node:path';
import { readProjectCommands } from './project-commands';
import type { ProjectFiles } from './project-files';

const PLACES = ['dist', 'build', 'out', ''];

export const NO_APP =
  'This project needs a "start" script in package.json that listens on PORT, or an index.html.';

/** The folder of a project that holds its first page, or null. */
export async function findPageFolder(files: ProjectFiles): Promise<string | null> {
  for (const place of PLACES) if (await files.has(join(place, 'index.html'))) return place;
  return null;
}

/** Whether a project can be published: "build" where only its build can tell. */
export async function whatMakesApp(files: ProjectFiles): Promise<'files' | 'build' | null> {
  const { start, build } = await readProjectCommands(files);
  if (start || (await findPageFolder(files)) !== null) return 'files';
  return build ? 'build' : null;
}
