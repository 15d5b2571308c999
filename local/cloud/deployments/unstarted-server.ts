import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { hasText } from '../../../base/common/non-empty-text';
import { findAppToPublish } from '../../../base/node/project/find-app';
import { findServerOrServerlessFunction } from '../../../base/node/project/find-server';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { explainHowToPublishServer } from '../../../base/node/project/publishing-instructions';
import type { Site } from './site';

/**
 * Matches a command that runs json-server. This server needs only a data file, so the project has no source code for
 * it.
 */
const JSON_SERVER = /(?:\bnpx +)?\bjson-server +[^"'&|;]+/;
const PORT_OPTION = / +(?:-p|--port)[ =]*\d+/;

async function adviseOnJsonServer(
  files: ProjectFiles,
  built: ProjectFiles,
): Promise<string | null> {
  const scripts = Object.values(
    getRecordOrEmptyObject((await readPackageManifest(files))?.scripts),
  );
  const [command] = JSON_SERVER.exec(scripts.filter(hasText).join(' ; ')) ?? [];
  const app = command ? await findAppToPublish(files, built) : null;
  if (!command || !app || !('pages' in app)) return null;
  const start = `${command.replace(PORT_OPTION, '').trim()} --static ${app.pages || '.'} --port $PORT`;
  return `To also run json-server, add "start": "${start}" to the scripts in package.json.`;
}

/** Advises the user if only the pages of a version are published, although the project also has a server. */
export async function getWarningIfServerIsNotPublished(
  { isStatic }: Pick<Site, 'isStatic'>,
  projectFiles: ProjectFiles,
  builtFiles: ProjectFiles,
): Promise<string | null> {
  if (!isStatic) return null;
  const server = await findServerOrServerlessFunction(projectFiles, builtFiles.has);
  const advice = server
    ? await explainHowToPublishServer(projectFiles, server, true)
    : await adviseOnJsonServer(projectFiles, builtFiles);
  return advice && `Only the app’s pages are online, not its server. ${advice}`;
}
