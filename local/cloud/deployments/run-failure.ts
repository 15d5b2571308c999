import { messageOf } from '../../../base/common/message-of';

const NO_ROOM = /\bENOSPC\b|no space left on device/i;
/** What package managers say of every script that fails. */
const FRAME = /ELIFECYCLE|^npm (?:error|ERR!)|exited \(\d+\)|^\$ |^at /;
const LONGEST_LINE = 300;

export const DISK_FULL = 'The disk is full. Make room, then publish again.';

/** The last line of the output that names an error, as far as one does. */
export function namedError(output: string): string | null {
  const lines = output.split('\n').map((line) => line.trim());
  const line = lines.findLast((text) => /\berror\b/i.test(text) && !FRAME.test(text));
  return line ? line.slice(0, LONGEST_LINE) : null;
}

/** Why a run failed, for the user. */
export function describeRunFailure(error: unknown, log: string): string {
  const message = messageOf(error) || 'The publish stopped before it became live.';
  return NO_ROOM.test(message) || NO_ROOM.test(log.slice(-4096)) ? DISK_FULL : message;
}
