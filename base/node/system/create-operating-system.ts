import { runProgram } from '../run-program';
import { createLinuxProcessFunctions } from './linux-system';
import { createMacProcessFunctions } from './mac-system';
import type { ProcessFunctions } from './operating-system';
import { createWindowsProcessFunctions } from './windows-system';

/** Creates the functions for the operating system of this computer. */
export function createProcessFunctions(platform = process.platform): ProcessFunctions {
  if (platform === 'linux') return createLinuxProcessFunctions();
  return platform === 'win32'
    ? createWindowsProcessFunctions(runProgram)
    : createMacProcessFunctions(runProgram);
}
