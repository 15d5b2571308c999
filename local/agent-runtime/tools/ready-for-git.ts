import { leaveOutSecrets, removeDeadLocks, tellOfSecrets } from '../../../base/node/git';

const USES_GIT = /\bgit\b/;
const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

/**
 * Agents work with git itself, and often commit all that is there. Answers what to tell one whose command
 * may have meant a file with secrets.
 */
export async function readyForGit(command: string, folder: string): Promise<string> {
  if (!USES_GIT.test(command)) return '';
  await removeDeadLocks(folder);
  // Where that is not possible, git itself says what is wrong there.
  if (STAGES.test(command)) await leaveOutSecrets(folder).catch(() => {});
  const leftOut = tellOfSecrets(folder);
  return leftOut && `[${leftOut} Leave it so.]`;
}
