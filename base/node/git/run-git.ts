import { resolvedGitPath } from './git-environment';
import { explainGitError } from './git-error-explanations';
import { GitUnanswered } from './git-failures';
import { getEnvironmentForGitCommand } from './network-environment';
import { splitAtNul, trimGitOutputButNotPaths } from './parse-git-output';
import { describeRunFailure, GIT_TIMEOUT_MS, USER_RESPONSE_TIMEOUT_MS } from './run-command';
import { runProgramThatUsesGit } from './run-git-process';

export interface GitRunOptions {
  /** The complete environment of the command. The application adds no credentials to it. */
  env?: NodeJS.ProcessEnv;
  gitPath?: string;
  timeoutMs?: number;
  /** How long git may report no progress before it is stopped. */
  quietMs?: number;
  signal?: AbortSignal;
  /**
   * Whether to return the output without trimming it. Use this for settings, and for lists that are separated by NUL
   * bytes.
   */
  preserveOutput?: boolean;
  /** The text that git reads from its standard input, such as the paths to add. */
  input?: string;
  /** The maximum size of each output stream. Git is stopped if it writes more. */
  maxOutputBytes?: number;
  /** The character encoding of git's output. "latin1" preserves the bytes of file names that aren't valid UTF-8. */
  encoding?: BufferEncoding;
}

/** The time limit for commands that run the project's own hooks, which may run tests or install packages. */
export const GIT_HOOK_TIMEOUT_MS = 10 * 60_000;
const GIT_COMMAND_MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
/** The maximum output of commands that print lists of paths or diffs, which are long in a large project. */
export const GIT_LIST_MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

/**
 * Matches progress messages such as "remote: Counting objects: 50% (1/2)". Each ends with a carriage return, so that
 * the next one overwrites it.
 */
const PROGRESS =
  /^(?:remote: )?[A-Z][a-z]+ (?:\w+ )?(?:objects|deltas)\b.*?(?:\r\n?|\n|$)|^remote: Total .*\n?/gm;
const withoutProgress = (message: string) => message.replace(PROGRESS, '');

/**
 * Runs git and returns its output, or throws an error with git's message. After a timeout or a cancellation, this
 * function waits until git has ended, so that nothing else begins while git is still changing the checkout.
 */
export async function runGit(
  args: readonly string[],
  cwd: string,
  {
    env,
    gitPath = resolvedGitPath,
    timeoutMs = GIT_TIMEOUT_MS,
    quietMs,
    signal,
    preserveOutput,
    input,
    maxOutputBytes = GIT_COMMAND_MAX_OUTPUT_BYTES,
    encoding,
  }: GitRunOptions = {},
): Promise<string> {
  const baseEnvironment = env ?? (await getEnvironmentForGitCommand(args, cwd, gitPath));
  const result = await runProgramThatUsesGit(gitPath, args, gitPath, {
    cwd,
    env: { ...baseEnvironment, GIT_TERMINAL_PROMPT: '0' },
    timeoutMs,
    quietMs,
    answerMs: USER_RESPONSE_TIMEOUT_MS,
    signal,
    input,
    maxOutputBytes,
  });
  if (result.code === 0) {
    const text = result.stdout.toString(encoding);
    return preserveOutput ? text : trimGitOutputButNotPaths(args, text);
  }
  if (result.failure === 'timed-out') {
    throw new GitUnanswered(`Git command timed out after ${timeoutMs}ms.`);
  }
  if (result.failure === 'fell-silent' || result.failure === 'unanswered')
    throw new GitUnanswered(describeRunFailure('Git', result));
  if (result.failure === 'cancelled') throw new GitUnanswered('Git command was cancelled.');
  const message = (await explainGitError(withoutProgress(result.stderr), cwd)).trim();
  if (message && result.failure === 'too-much-output') {
    throw new GitUnanswered(`${message}\n[git output truncated]`);
  }
  const ErrorClass = result.failure ? GitUnanswered : Error;
  // After a failed push, adds the standard output to the error, because it contains the messages of git hooks, such as
  // failed tests.
  const cause = args[0] === 'push' ? result.stdout.toString() : undefined;
  throw new ErrorClass(message || describeRunFailure('Git', result), { cause });
}

/** Runs a git command with the option `-z`, and returns the items that it lists, such as paths. */
export const runGitAndSplitOutputAtNul = async (
  args: readonly string[],
  cwd: string,
  options: GitRunOptions = {},
): Promise<string[]> => {
  const listOptions = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  return splitAtNul(await runGit(args, cwd, { ...options, ...listOptions }));
};
