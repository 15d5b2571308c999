import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { filesIn, type ProjectFiles } from '../../../base/node/project/project-files';

/** The files of a version that are younger than its checkout, whatever their copies say of their age. */
export async function builtFiles(folder: string): Promise<ProjectFiles> {
  const changed = (path: string) =>
    stat(join(folder, path)).then(
      ({ ctimeMs }) => ctimeMs,
      () => 0,
    );
  // Git writes it last.
  const checkout = await changed('.git/HEAD');
  return { ...filesIn(folder), has: async (path) => (await changed(path)) > checkout };
}
