import { findServer } from '../../../base/node/project/find-server';
import { filesIn } from '../../../base/node/project/project-files';
import { findApp } from '../../../base/node/project/what-makes-app';
import { tellServer } from '../../../base/node/project/what-to-write';
import { builtPart } from './built-files';

/** Of a version that shows what its build has left: the server beside that, which nobody starts. */
export async function unstartedServer(folder: string): Promise<string | null> {
  const files = filesIn(folder);
  const [app, server] = await Promise.all([
    findApp(files, await builtPart(folder)),
    findServer(files),
  ]);
  return app && 'pages' in app && server ? `Only the pages are shown. ${tellServer(server)}` : null;
}
