import { getErrorMessage } from '../../../../../base/common/message-of';

/** The errors of shells, Node.js and npm when a hook calls a program that isn't installed. */
const LACKS_PACKAGES =
  /(?:command )?not found$|cannot find (?:module|package)|could not determine executable|missing packages/im;

export const NOTHING_COMMITTED = 'Nothing was committed.';

/**
 * Returns the message for a commit that git or a hook has refused. Git's own output doesn't say that nothing was
 * committed, or what to do next.
 */
export function describeCommitRefusal(error: unknown): string {
  const output = getErrorMessage(error).trim();
  const hint = LACKS_PACKAGES.test(output)
    ? " Ask the agent to install the project's packages."
    : '';
  const period = hint && !/[.!?]$/.test(output) ? '.' : '';
  return `${NOTHING_COMMITTED} ${output}${period}${hint}`;
}
