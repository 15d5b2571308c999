import { join } from 'node:path';
import type { StartupContext } from './service';

/** Returns the folder that contains the programs and scripts created by the build. */
export const getBuildFolder = ({
  shell: { application },
  isPackagedApp,
}: Pick<StartupContext, 'shell' | 'isPackagedApp'>): string =>
  isPackagedApp ? application.resourcesFolder : join(application.applicationFolder, 'dist/release');
