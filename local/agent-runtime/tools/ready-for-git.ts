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
  const leftOut = STAGES.test(command) ? await leaveOutSecrets(folder).catch(() => []) : [];
  return leftOut.length > 0 ? `[${tellOfSecrets(leftOut)} Leave it so.]` : '';
}
