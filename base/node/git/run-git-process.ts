import { type RunOptions, type RunResult, runProgram } from '../run-program';
import { flushBranchesToDiskAfterGitCommand, getFsyncSettingsNotSetByUser } from './flush-to-disk';
import { createGitEnvironment, withGitSettings } from './git-settings';
import { canGitCommandRunHooks, getGitEnvironmentWithAllowedHooks } from './worktree-hooks';

/**
 * Runs git, or a program that runs git, with Vostrel's git settings. Returns after git's changes have been written to
 * the disk, so that they survive a power cut.
 */
export async function runProgramThatUsesGit(
  program: string,
  args: readonly string[],
  gitPath: string,
  { cwd, env = process.env, ...options }: RunOptions & { cwd: string },
): Promise<RunResult> {
  const [environmentWithHooks, diskSettings] = await Promise.all([
    getGitEnvironmentWithAllowedHooks(args, cwd, gitPath, env),
    getFsyncSettingsNotSetByUser(cwd, gitPath, env),
  ]);
  const startedAt = Date.now();
  const completeEnvironment = createGitEnvironment(
    withGitSettings(environmentWithHooks, diskSettings),
  );
  const result = await runProgram(program, args, { ...options, cwd, env: completeEnvironment });
  const mayHaveMovedBranch = canGitCommandRunHooks(args) || args.includes('init');
  if (result.code === 0 && mayHaveMovedBranch)
    await flushBranchesToDiskAfterGitCommand(cwd, startedAt, args);
  return result;
}
