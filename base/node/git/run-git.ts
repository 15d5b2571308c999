import { GitUnanswered } from './git-answers';
import { resolvedGitPath } from './git-environment';
import { splitList, trimAnswer } from './git-lists';
import { environmentFor } from './network-environment';
import { explainRefusal } from './refusals';
import { ANSWER_MS, describeRunFailure, GIT_TIMEOUT_MS } from './run-command';
import { runOwnGit } from './run-own-git';

export interface GitRunOptions {
  /** The whole environment of the child, which then signs itself in. */
  env?: NodeJS.ProcessEnv;
  gitPath?: string;
  timeoutMs?: number;
  /** How long git may tell of no progress before it is ended. */
  quietMs?: number;
  signal?: AbortSignal;
  /** For lists that are separated by zero bytes, and for settings: the output is not trimmed. */
  preserveOutput?: boolean;
  /** What git reads, such as the paths it is to add. */
  input?: string;
  /** Of each stream; git is ended when it writes more. */
  maxOutputBytes?: number;
  /** "latin1" keeps the bytes of names that are no text. */
  encoding?: BufferEncoding;
}

/** For commands that run the project's own hooks, which may test or install whatever they like. */
export const GIT_HOOK_TIMEOUT_MS = 10 * 60_000;
const GIT_COMMAND_MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
/** For lists of paths and for diffs, which are long in a large project. */
export const GIT_LIST_MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

/** Such as "remote: Counting objects: 50% (1/2)", which ends where the next one is written over it. */
const PROGRESS =
  /^(?:remote: )?[A-Z][a-z]+ (?:\w+ )?(?:objects|deltas)\b.*?(?:\r\n?|\n|$)|^remote: Total .*\n?/gm;
const withoutProgress = (words: string) => words.replace(PROGRESS, '');

/**
 * What git printed, or an error in git's own words. After its limit or a cancel the answer comes
 * when git is gone, so that nothing else begins on a checkout that it still changes.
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
  const found = env ?? (await environmentFor(args, cwd, gitPath));
  const result = await runOwnGit(gitPath, args, gitPath, {
    cwd,
    env: { ...found, GIT_TERMINAL_PROMPT: '0' },
    timeoutMs,
    quietMs,
    answerMs: ANSWER_MS,
    signal,
    input,
    maxOutputBytes,
  });
  if (result.code === 0) {
    const text = result.stdout.toString(encoding);
    return preserveOutput ? text : trimAnswer(args, text);
  }
  if (result.failure === 'timed-out') {
    throw new GitUnanswered(`Git command timed out after ${timeoutMs}ms.`);
  }
  if (result.failure === 'fell-silent' || result.failure === 'unanswered')
    throw new GitUnanswered(describeRunFailure('Git', result));
  if (result.failure === 'cancelled') throw new GitUnanswered('Git command was cancelled.');
  const words = (await explainRefusal(withoutProgress(result.stderr), cwd)).trim();
  if (words && result.failure === 'too-much-output') {
    throw new GitUnanswered(`${words}\n[git output truncated]`);
  }
  const Failure = result.failure ? GitUnanswered : Error;
  // Of a push, only its hook prints anything there: most tests say so what is wrong.
  const cause = args[0] === 'push' ? result.stdout.toString() : undefined;
  throw new Failure(words || describeRunFailure('Git', result), { cause });
}

/** What git lists with `-z`, such as paths, of which a large project has many. */
export const listWithGit = async (
  args: readonly string[],
  cwd: string,
  options: GitRunOptions = {},
): Promise<string[]> => {
  const whole = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  return splitList(await runGit(args, cwd, { ...options, ...whole }));
};
