import { recordOrEmpty } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { findApp } from '../../../base/node/project/find-app';
import { findAnyServer } from '../../../base/node/project/find-server';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { explainServerSetup } from '../../../base/node/project/publishing-instructions';
import type { Site } from './site';

/** A server without a source: a script gives it a file of data. Another script may start it beside others. */
const JSON_SERVER = /(?:\bnpx +)?\bjson-server +[^"'&|;]+/;
const ITS_PORT = / +(?:-p|--port)[ =]*\d+/;

async function tellJsonServer(files: ProjectFiles, built: ProjectFiles): Promise<string | null> {
  const scripts = Object.values(recordOrEmpty((await readPackageManifest(files))?.scripts));
  const [command] = JSON_SERVER.exec(scripts.filter(hasText).join(' ; ')) ?? [];
  const app = command ? await findApp(files, built) : null;
  if (!command || !app || !('pages' in app)) return null;
  const start = `${command.replace(ITS_PORT, '').trim()} --static ${app.pages || '.'} --port $PORT`;
  return `To have json-server answer with them, write "start": "${start}" into the scripts of package.json.`;
}

/**
 * Of a version that shows mere pages: the server beside them, which nobody starts. `built` has only those of
 * its files that its build has written.
 */
export async function adviseOnUnstartedServer(
  { isMerePages }: Pick<Site, 'isMerePages'>,
  files: ProjectFiles,
  built: ProjectFiles,
): Promise<string | null> {
  if (!isMerePages) return null;
  const server = await findAnyServer(files, built.has);
  const advice = server
    ? await explainServerSetup(files, server, true)
    : await tellJsonServer(files, built);
  return advice && `Only the pages are shown. ${advice}`;
}
