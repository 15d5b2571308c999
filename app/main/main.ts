/** The main process's script: it runs as soon as it is loaded. */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createDesktopShell } from '../shell/create-desktop-shell';
import { startApplication } from './start-application';

const scriptFolder = import.meta.dirname;
const applicationFolder = dirname(dirname(dirname(scriptFolder)));
const { version } = JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8')) as {
  version: string;
};

await startApplication(
  createDesktopShell({
    isPackaged: false,
    version,
    applicationFolder,
    resourcesFolder: join(applicationFolder, 'build'),
  }),
  scriptFolder,
);
