import { runProgram } from '../run-program';
import { resolvedGitPath } from './git-environment';
import { splitList, trimAnswer } from './git-lists';
import { ownGitEnvironment } from './git-settings';
import { environmentFor } from './network-environment';
import { explainRefusal } from './refusals';
import { ANSWER_MS, describeRunFailure } from './run-command';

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

const GIT_FAST_COMMAND_TIMEOUT_MS = 5000;
export const GIT_INTERACTIVE_STATUS_TIMEOUT_MS = 10_000;
export const GIT_MUTATION_COMMAND_TIMEOUT_MS = 60_000;
/** For commands that run the project's own hooks, which may test or install whatever they like. */
export const GIT_HOOK_TIMEOUT_MS = 10 * 60_000;
const GIT_COMMAND_MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
/** For lists of paths and for diffs, which are long in a large project. */
export const GIT_LIST_MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

const WITH_VALUE = ['-C', '--git-dir', '--work-tree'];

function subcommandOf(args: readonly string[]): string | undefined {
  for (let place = 0; place < args.length; place += 1) {
    const word = args[place] ?? '';
    if (WITH_VALUE.includes(word)) place += 1;
    else if (!word.startsWith('-')) return word;
  }
  return args[0];
}

/** Calls that put `-c` settings first name their own limit. */
export function gitTimeoutForArgs(args: readonly string[]): number {
  switch (subcommandOf(args)) {
    case 'status':
    case 'diff':
      return GIT_INTERACTIVE_STATUS_TIMEOUT_MS;
    case 'add':
    case 'commit':
    case 'push':
      return GIT_MUTATION_COMMAND_TIMEOUT_MS;
    default:
      return GIT_FAST_COMMAND_TIMEOUT_MS;
  }
}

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
    timeoutMs = gitTimeoutForArgs(args),
    quietMs,
    signal,
    preserveOutput,
    input,
    maxOutputBytes = GIT_COMMAND_MAX_OUTPUT_BYTES,
    encoding,
  }: GitRunOptions = {},
): Promise<string> {
  const found = env ?? (await environmentFor(args, cwd, gitPath));
  const result = await runProgram(gitPath, args, {
    cwd,
    env: { ...ownGitEnvironment(found), GIT_TERMINAL_PROMPT: '0' },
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
    throw new Error(`Git command timed out after ${timeoutMs}ms.`);
  }
  if (result.failure === 'fell-silent' || result.failure === 'unanswered')
    throw new Error(describeRunFailure('Git', result));
  if (result.failure === 'cancelled') throw new Error('Git command was cancelled.');
  const words = (await explainRefusal(withoutProgress(result.stderr), cwd)).trim();
  if (words && result.failure === 'too-much-output') {
    throw new Error(`${words}\n[git output truncated]`);
  }
  throw new Error(words || describeRunFailure('Git', result));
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
