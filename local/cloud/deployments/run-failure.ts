import { saysDiskIsFull } from '../../../base/common/full-disk';
import { messageOf } from '../../../base/common/message-of';

/** What package managers say of every script that fails. */
const FRAME = /ELIFECYCLE|^npm (?:error|ERR!)|exited \(\d+\)|^\$ |^at /;
const LONGEST_LINE = 300;

export const DISK_FULL = 'The disk is full. Make room, then publish again.';

/** As shells say it. */
const NO_PROGRAM = /([^\s:]+): (?:command )?not found$/gm;

/** The last line of the output that names an error, with the next one where the error stands there. */
export function namedError(output: string): string | null {
  const lines = output.split('\n').map((line) => line.trim());
  const place = lines.findLastIndex((text) => /\berror\b/i.test(text) && !FRAME.test(text));
  const [line = '', next = ''] = place < 0 ? [] : lines.slice(place);
  const reason = line.endsWith(':') && !FRAME.test(next) ? `${line} ${next}` : line;
  return reason.trim().slice(0, LONGEST_LINE) || null;
}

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
