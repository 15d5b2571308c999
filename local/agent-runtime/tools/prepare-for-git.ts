import {
  describeFilesNewlyExcludedFromCommits,
  excludeNewEnvFilesFromCommit,
  flushBranchesToDiskAfterGitCommand,
  getCheckoutRoot,
  makeGitIgnoreEnvFiles,
  removeStaleGitLocks,
  repairCheckoutAfterPowerCut,
  restoreStagedFilesAfterCrash,
  updateOutdatedSubmodules,
} from '../../../base/node/git';
import { preserveAutostashAndExplainToAgent } from './shared-stash';

const USES_GIT = /\bgit\b/;
const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

interface GitCommandPreparation {
  /** A message for the agent if files with secrets were left out of its commit, or an empty string. */
  leftOut: string;
  /**
   * Must be called when the git command has ended. If git has stashed changes automatically, returns a message that
   * tells the agent how to restore them. Otherwise, returns an empty string.
   */
  end(): Promise<string>;
}

/** Prepares a checkout for an agent's shell command, which may run git. */
export async function prepareCheckoutForGitCommand(
  command: string,
  folder: string,
): Promise<GitCommandPreparation> {
  const startedAt = Date.now();
  if (!USES_GIT.test(command)) {
    // The command doesn't name git, but may run it indirectly, for example in a script. So `end` waits until all
    // changes to branches are written to the disk.
    return {
      leftOut: '',
      end: () => flushBranchesToDiskAfterGitCommand(folder, startedAt).then(() => ''),
    };
  }
  await repairCheckoutAfterPowerCut(folder);
  await removeStaleGitLocks(folder);
  await restoreStagedFilesAfterCrash(folder);

  let restageSecretFiles = async () => {};
  if (STAGES.test(command)) {
    // Errors are ignored here, because git itself reports the problem when the command runs.
    await updateOutdatedSubmodules(getCheckoutRoot(folder)).catch(() => false);
    restageSecretFiles = await excludeNewEnvFilesFromCommit(folder).catch(() => async () => {});
    // Makes git ignore the environment files that the command mentions, including those that the command will create.
    await makeGitIgnoreEnvFiles(folder, command).catch(() => {});
  }
  const leftOut = describeFilesNewlyExcludedFromCommits(folder, 'Leave it so.');

  const end = async () => {
    await restageSecretFiles().catch(() => {});
    await flushBranchesToDiskAfterGitCommand(folder, startedAt);
    return preserveAutostashAndExplainToAgent(folder).catch(() => '');
  };
  return { leftOut: leftOut && `[${leftOut}]`, end };
}
