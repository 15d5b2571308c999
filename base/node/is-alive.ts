/**
 * Returns whether a process with this ID exists. After a restart of the computer, the ID may belong to another process.
 */
export function isProcessAlive(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
