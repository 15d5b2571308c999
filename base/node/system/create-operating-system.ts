import { runProgram } from '../run-program';
import { createLinuxSystem } from './linux-system';
import { createMacSystem } from './mac-system';
import type { OperatingSystem } from './operating-system';
import { createWindowsSystem } from './windows-system';

/** Creates the functions for the operating system of this computer. */
export function createOperatingSystem(platform = process.platform): OperatingSystem {
  if (platform === 'linux') return createLinuxSystem();
  return platform === 'win32' ? createWindowsSystem(runProgram) : createMacSystem(runProgram);
}
