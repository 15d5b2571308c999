import type { RunResult } from '../run-program';
import { resolvedGitPath } from './git-environment';
import { explainGitError } from './git-error-explanations';
import { runProgramThatUsesGit } from './run-git-process';

export interface CommandResult {
  /** The command's exit code, or 1 if it failed without one. */
  code: number;
  stdout: string;
  stderr: string;
  /** Set only if the command could not start or was stopped, for example to "ENOENT" or "timed-out". */
  spawnError?: string;
  errorMessage?: string;
}

export interface CommandOptions {
  timeoutMs?: number;
  /** The maximum size of each output stream, in bytes. */
  maxBuffer?: number;
  /** The complete environment of the command. */
  env?: NodeJS.ProcessEnv;
  stdin?: string | Uint8Array;
  includeErrorMessage?: boolean;
  /** "latin1" preserves the bytes of names that aren't valid text. */
  encoding?: BufferEncoding;
}

/**
 * The time limit for all git commands, even on a busy computer or a slow disk. Use a shorter one only if a panel is
 * waiting for the result.
 */
export const GIT_TIMEOUT_MS = 60_000;
/** How long git may wait for the user, who may have to find a security key or sign in on a web page. */
export const USER_RESPONSE_TIMEOUT_MS = 60_000;
const DEFAULT_OUTPUT_BYTES = 1024 * 1024;

/** Returns a sentence for the user that says why a program has failed. */
export function describeRunFailure(program: string, { code, failure, reason }: RunResult): string {
  switch (failure) {
    case 'not-started':
      return `${program} could not be started (${reason}).`;
    case 'timed-out':
      return `${program} took too long and was stopped.`;
    case 'fell-silent':
      return `${program} made no more progress and was stopped.`;
    case 'unanswered': {
      const askingProgram = reason;
      return `${askingProgram} asked you a question in a window, but got no answer, so ${program} was stopped. Try again, and answer the question.`;
    }
    case 'cancelled':
      return `${program} was cancelled.`;
    case 'too-much-output':
      return `${program} produced too much output and was stopped.`;
    case 'killed':
      return `${program} was stopped by the system or by another program (${reason}).`;
    default:
      return `${program} exited with code ${code}.`;
  }
}

/** Runs git, or a program that runs git. Never throws: the exit code shows whether the command succeeded. */
export async function runCommand(
  file: string,
  args: readonly string[],
  cwd: string,
  {
    timeoutMs = GIT_TIMEOUT_MS,
    maxBuffer = DEFAULT_OUTPUT_BYTES,
    env,
    stdin,
    includeErrorMessage,
    encoding,
  }: CommandOptions = {},
): Promise<CommandResult> {
  const result = await runProgramThatUsesGit(file, args, resolvedGitPath, {
    cwd,
    env,
    input: stdin,
    timeoutMs,
    answerMs: USER_RESPONSE_TIMEOUT_MS,
    maxOutputBytes: maxBuffer,
  });
  const code = result.code ?? 1;
  return {
    code,
    stdout: result.stdout.toString(encoding),
    stderr: code === 0 ? result.stderr : await explainGitError(result.stderr, cwd),
    ...(result.failure && { spawnError: result.reason ?? result.failure }),
    ...(includeErrorMessage && code !== 0 && { errorMessage: describeRunFailure(file, result) }),
  };
}

export const runGitCommand = (
  args: readonly string[],
  cwd: string,
  { gitPath = resolvedGitPath, ...options }: CommandOptions & { gitPath?: string } = {},
): Promise<CommandResult> => runCommand(gitPath, args, cwd, options);
