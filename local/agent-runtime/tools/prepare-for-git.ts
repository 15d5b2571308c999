import {
  ignoreEnvFilesNamedInText,
  excludeNewEnvFiles,
  flushAfterGitCommand,
  removeStaleLocks,
  repairAfterPowerCut,
  restageLeftoverFiles,
  takeExcludedFilesMessage,
  getCheckoutRoot,
  updateOutdatedSubmodules,
} from '../../../base/node/git';
import { moveAutostashToChat } from './shared-stash';

const USES_GIT = /\bgit\b/;
const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

interface Ready {
  /** What to tell an agent whose command may have meant a file with secrets. */
  leftOut: string;
  /**
   * For when the command has ended: what the user has staged of them is staged again, and his stash has only
   * his own. Answers what the agent has to know of that.
   */
  end(): Promise<string>;
}

/** Agents work with git itself, and often commit all that is there. */
export async function prepareFolderForGit(command: string, folder: string): Promise<Ready> {
  const since = Date.now();
  // A script may commit as well.
  if (!USES_GIT.test(command)) {
    return { leftOut: '', end: () => flushAfterGitCommand(folder, since).then(() => '') };
  }
  let stageAgain = async () => {};
  await repairAfterPowerCut(folder);
  await removeStaleLocks(folder);
  await restageLeftoverFiles(folder);
  // Where that is not possible, git itself says what is wrong there.
  if (STAGES.test(command)) {
    await updateOutdatedSubmodules(getCheckoutRoot(folder)).catch(() => false);
    stageAgain = await excludeNewEnvFiles(folder).catch(() => stageAgain);
    // Also those that the command itself is about to write.
    await ignoreEnvFilesNamedInText(folder, command).catch(() => {});
  }
  const leftOut = takeExcludedFilesMessage(folder, 'Leave it so.');
  const end = async () => {
    await stageAgain().catch(() => {});
    await flushAfterGitCommand(folder, since);
    return moveAutostashToChat(folder).catch(() => '');
  };
  return { leftOut: leftOut && `[${leftOut}]`, end };
}
