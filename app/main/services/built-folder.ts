import { join } from 'node:path';
import type { StartupContext } from './service';

/** Holds the programs and scripts that the build has made. */
export const builtFolderOf = ({
  shell: { application },
  isPackagedApp,
}: Pick<StartupContext, 'shell' | 'isPackagedApp'>): string =>
  isPackagedApp ? application.resourcesFolder : join(application.applicationFolder, 'dist/release');
