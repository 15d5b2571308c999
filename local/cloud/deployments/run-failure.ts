import { saysDiskIsFull } from '../../../base/common/full-disk';
import { messageOf } from '../../../base/common/message-of';

export const DISK_FULL = 'The disk is full. Make room, then publish again.';

/** As shells say it. */
const NO_PROGRAM = /([^\s:]+): (?:command )?not found$/gm;

/** Of a command that ended because the computer lacks a program. */
function missingProgram(message: string, log: string): string | null {
  if (!/\bexit code 127\b/.test(message)) return null;
  return [...log.matchAll(NO_PROGRAM)].at(-1)?.[1] ?? null;
}

/** Why a run failed, for the user. */
export function describeRunFailure(error: unknown, log: string): string {
  const message = messageOf(error) || 'The publish stopped before it became live.';
  const end = log.slice(-4096);
  if (saysDiskIsFull(message) || saysDiskIsFull(end)) return DISK_FULL;
  const program = missingProgram(message, end);
  return program ? `${program} is not installed. Install it, then publish again.` : message;
}
