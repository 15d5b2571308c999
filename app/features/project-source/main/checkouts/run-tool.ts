import {
  describeRunFailure,
  resolvedGitPath,
  runProgramThatUsesGit,
} from '../../../../../base/node/git';
import type { RunResult } from '../../../../../base/node/run-program';

export interface ToolOptions {
  cwd: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs: number;
  maxOutputBytes?: number;
}

export class ToolFailure extends Error {
  override readonly name = 'ToolFailure';
  /** The program's error output, by which the kind of failure can be recognized. */
  readonly said: string;
  readonly isMissing: boolean;
  readonly isTimeout: boolean;

  constructor(program: string, result: RunResult) {
    const said = result.stderr.trim();
    super(said || describeRunFailure(program, result));
    this.said = said;
    this.isMissing = result.reason === 'ENOENT';
    this.isTimeout = result.failure === 'timed-out' || result.failure === 'killed';
  }
}

/** Runs git or `gh`, and returns its output. Throws a `ToolFailure` if it fails. */
export async function runTool(
  program: string,
  args: readonly string[],
  options: ToolOptions,
): Promise<string> {
  const result = await runProgramThatUsesGit(program, args, resolvedGitPath, options);
  if (result.code !== 0) throw new ToolFailure(program, result);
  return result.stdout.toString().trim();
}
