import {
  leaveOutNamedSecrets,
  leaveOutSecrets,
  removeDeadLocks,
  tellOfSecrets,
} from '../../../base/node/git';

const USES_GIT = /\bgit\b/;
const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

interface Ready {
  /** What to tell an agent whose command may have meant a file with secrets. */
  leftOut: string;
  /** For when the command has ended: what the user has staged of them is staged again. */
  end(): Promise<void>;
}

/** Agents work with git itself, and often commit all that is there. */
export async function readyForGit(command: string, folder: string): Promise<Ready> {
  const ready: Ready = { leftOut: '', end: async () => {} };
  if (!USES_GIT.test(command)) return ready;
  await removeDeadLocks(folder);
  // Where that is not possible, git itself says what is wrong there.
  if (STAGES.test(command)) {
    const stageAgain = await leaveOutSecrets(folder).catch(() => ready.end);
    ready.end = () => stageAgain().catch(() => {});
    // Also those that the command itself is about to write.
    await leaveOutNamedSecrets(folder, command).catch(() => {});
  }
  const leftOut = tellOfSecrets(folder, 'Leave it so.');
  return { ...ready, leftOut: leftOut && `[${leftOut}]` };
}
