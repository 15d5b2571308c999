import {
  describeFilesNewlyExcludedFromCommits,
  excludeNewEnvFilesFromCommit,
  flushBranchesChangedByGitCommand,
  getCheckoutRoot,
  ignoreEnvFilesNamedInCommand,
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
   * Must be called when the git command has ended. Returns a note for the agent if an autostash was moved, or an empty
   * string.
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
    // Flushes the changed branches even if the command doesn't name git, because it may run git indirectly, for example
    // in a script.
    return {
      leftOut: '',
      end: () => flushBranchesChangedByGitCommand(folder, startedAt).then(() => ''),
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
    await ignoreEnvFilesNamedInCommand(folder, command).catch(() => {});
  }
  const leftOut = describeFilesNewlyExcludedFromCommits(folder, 'Leave it so.');

  const end = async () => {
    await restageSecretFiles().catch(() => {});
    await flushBranchesChangedByGitCommand(folder, startedAt);
    return preserveAutostashAndExplainToAgent(folder).catch(() => '');
  };
  return { leftOut: leftOut && `[${leftOut}]`, end };
}
