import { runProgram } from '../run-program';
import { createLinuxProcessManager } from './linux-system';
import { createMacProcessManager } from './mac-system';
import type { PreviewProcessManager } from './operating-system';
import { createWindowsProcessManager } from './windows-system';

/** Creates the functions that find and end processes on this computer's operating system. */
export function createPreviewProcessManager(platform = process.platform): PreviewProcessManager {
  if (platform === 'linux') return createLinuxProcessManager();
  return platform === 'win32'
    ? createWindowsProcessManager(runProgram)
    : createMacProcessManager(runProgram);
}
