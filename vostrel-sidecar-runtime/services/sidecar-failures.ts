/** How the words begin that tell why the runtime's process is not there: whoever shows them puts them plainly. */
export const EXITED = 'vostrel-sidecar exited with code';
export const TIMED_OUT = 'Timed out';
