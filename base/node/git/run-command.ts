import type { RunResult } from '../run-program';
import { resolvedGitPath } from './git-environment';
import { explainRefusal } from './refusals';
import { runOwnGit } from './run-own-git';

export interface CommandResult {
  /** Zero when the command succeeded; 1 when it failed without an exit status of its own. */
  code: number;
  stdout: string;
  stderr: string;
  /** Only when it did not come to its own end, such as "ENOENT" or "timed-out". */
  spawnError?: string;
  errorMessage?: string;
}

export interface CommandOptions {
  timeoutMs?: number;
  /** Of each stream, in bytes. */
  maxBuffer?: number;
  /** The whole environment of the child. */
  env?: NodeJS.ProcessEnv;
  stdin?: string | Uint8Array;
  includeErrorMessage?: boolean;
  /** "latin1" keeps the bytes of names that are no text. */
  encoding?: BufferEncoding;
}

/** On a busy computer or a slow disk, whatever git is asked. Only where a panel waits, less will do. */
export const GIT_TIMEOUT_MS = 60_000;
/** People may have to find a key, or to sign in on a page. It counts from the first look, so up to twice. */
export const ANSWER_MS = 60_000;
const USUAL_OUTPUT_BYTES = 1024 * 1024;

/** In words, how a program failed. */
export function describeRunFailure(program: string, { code, failure, reason }: RunResult): string {
  switch (failure) {
    case 'not-started':
      return `${program} could not be started (${reason}).`;
    case 'timed-out':
      return `${program} took too long and was ended.`;
    case 'fell-silent':
      return `${program} made no progress any more and was ended.`;
    case 'unanswered':
      return `${program} was ended, as ${reason} got no answer. It may ask for something in a window of its own: look for that, then try again.`;
    case 'cancelled':
      return `${program} was cancelled.`;
    case 'too-much-output':
      return `${program} wrote more than may be read and was ended.`;
    case 'killed':
      return `${program} was ended from outside (${reason}).`;
    default:
      return `${program} ended with code ${code}.`;
  }
}

/** Runs git, or a program that starts it. It never throws: the exit code says how it went. */
export async function runCommand(
  file: string,
  args: readonly string[],
  cwd: string,
  {
    timeoutMs = GIT_TIMEOUT_MS,
    maxBuffer = USUAL_OUTPUT_BYTES,
    env,
    stdin,
    includeErrorMessage,
    encoding,
  }: CommandOptions = {},
): Promise<CommandResult> {
  const result = await runOwnGit(file, args, resolvedGitPath, {
    cwd,
    env,
    input: stdin,
    timeoutMs,
    answerMs: ANSWER_MS,
    maxOutputBytes: maxBuffer,
  });
  const code = result.code ?? 1;
  return {
    code,
    stdout: result.stdout.toString(encoding),
    stderr: code === 0 ? result.stderr : await explainRefusal(result.stderr, cwd),
    ...(result.failure && { spawnError: result.reason ?? result.failure }),
    ...(includeErrorMessage && code !== 0 && { errorMessage: describeRunFailure(file, result) }),
  };
}

export const runGitCommand = (
  args: readonly string[],
  cwd: string,
  { gitPath = resolvedGitPath, ...options }: CommandOptions & { gitPath?: string } = {},
): Promise<CommandResult> => runCommand(gitPath, args, cwd, options);
