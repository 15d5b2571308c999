import { type RunOptions, type RunResult, runProgram } from '../run-program';
import { ownGitEnvironment, withGitSettings } from './git-settings';
import { mayRunHooks, withHooks } from './hooks-below-git';
import { flushAfterGit, settingsForDisk } from './lasting-changes';

/** Runs git, or a program that starts it, as the application does. What it has done outlasts a power cut. */
export async function runOwnGit(
  program: string,
  args: readonly string[],
  gitPath: string,
  { cwd, env = process.env, ...options }: RunOptions & { cwd: string },
): Promise<RunResult> {
  const [withOthers, forDisk] = await Promise.all([
    withHooks(args, cwd, gitPath, env),
    settingsForDisk(cwd, gitPath, env),
  ]);
  const since = Date.now();
  const whole = ownGitEnvironment(withGitSettings(withOthers, forDisk));
  const result = await runProgram(program, args, { ...options, cwd, env: whole });
  // Whatever moves a branch may run a hook.
  const mayHaveMoved = mayRunHooks(args) || args.includes('init');
  if (result.code === 0 && mayHaveMoved) await flushAfterGit(cwd, since, args);
  return result;
}
