import { messageOf } from '../../../../../base/common/message-of';

/** What shells, Node.js and npm say when a hook calls a program that is not installed. */
const LACKS_PACKAGES =
  /(?:command )?not found$|cannot find (?:module|package)|could not determine executable|missing packages/im;

export const NOTHING_COMMITTED = 'Nothing was committed.';

/** A hook's words alone say neither what they are about, nor how to go on. */
export function describeCommitRefusal(error: unknown): string {
  const words = messageOf(error).trim();
  const wayOn = LACKS_PACKAGES.test(words)
    ? " Ask the agent to install the project's packages."
    : '';
  const end = wayOn && !/[.!?]$/.test(words) ? '.' : '';
  return `${NOTHING_COMMITTED} ${words}${end}${wayOn}`;
}
