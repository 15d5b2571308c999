/*
 * Chooses the implementation by platform name; every system other than Linux and Windows gets the
 * one for macOS, which relies on `ps` and `lsof`.
 */
import { runProgram } from '../run-program';
import { createLinuxSystem } from './linux-system';
import { createMacSystem } from './mac-system';
import type { OperatingSystem } from './operating-system';
import { createWindowsSystem } from './windows-system';

/** That of the computer on which this runs. */
export function createOwnSystem(platform = process.platform): OperatingSystem {
  if (platform === 'linux') return createLinuxSystem();
  return platform === 'win32' ? createWindowsSystem(runProgram) : createMacSystem(runProgram);
}
