import { findAnyServer } from '../../../base/node/project/find-server';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { tellServer } from '../../../base/node/project/what-to-write';
import type { Site } from './site';

/**
 * Of a version that shows mere pages: the server beside them, which nobody starts. `built` has only those of
 * its files that its build has written.
 */
export async function unstartedServer(
  { isMerePages }: Pick<Site, 'isMerePages'>,
  files: ProjectFiles,
  built: ProjectFiles,
): Promise<string | null> {
  const server = isMerePages ? await findAnyServer(files, built.has) : null;
  return server && `Only the pages are shown. ${await tellServer(files, server, true)}`;
}
