import { findServer } from '../../../base/node/project/find-server';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { tellServer } from '../../../base/node/project/what-to-write';
import type { Site } from './site';

/** Of a version that shows mere pages: the server beside them, which nobody starts. */
export async function unstartedServer(
  { isMerePages }: Pick<Site, 'isMerePages'>,
  files: ProjectFiles,
): Promise<string | null> {
  const server = isMerePages ? await findServer(files) : null;
  return server && `Only the pages are shown. ${tellServer(server)}`;
}
