import {
  excludeFromGit,
  isPrivateEnvFile,
  leaveOutSecrets,
  removeDeadLocks,
  tellOfSecrets,
} from '../../../base/node/git';

const USES_GIT = /\bgit\b/;
const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

/** Also those that the command itself is about to write. */
async function leaveOut(command: string, folder: string): Promise<void> {
  await leaveOutSecrets(folder);
  const named = [...command.matchAll(/\.env[\w.-]*/g)].map(([name]) => name);
  await excludeFromGit(folder, [...new Set(named.filter(isPrivateEnvFile))]);
}

/**
 * Agents work with git itself, and often commit all that is there. Answers what to tell one whose command
 * may have meant a file with secrets.
 */
export async function readyForGit(command: string, folder: string): Promise<string> {
  if (!USES_GIT.test(command)) return '';
  await removeDeadLocks(folder);
  // Where that is not possible, git itself says what is wrong there.
  if (STAGES.test(command)) await leaveOut(command, folder).catch(() => {});
  const leftOut = tellOfSecrets(folder);
  return leftOut && `[${leftOut} Leave it so.]`;
}
